#include "Core/Analytics/Analytics.h"

void Analytics::startCrashReporting() { }

void Analytics::signal(const QString&, const QMap<QString, QString>&) { }
