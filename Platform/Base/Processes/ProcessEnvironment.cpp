#include "Platform/Base/Processes/ProcessEnvironment.h"

#include <mutex>
#include <stdlib.h>
#include <unistd.h>

namespace {

std::mutex environmentMutex;

}

QMap<QString, QString> ProcessEnvironment::all()
{
    std::scoped_lock lock(environmentMutex);
    QMap<QString, QString> variables;
    for (char** entry = environ; entry && *entry; ++entry) {
        const QByteArray text(*entry);
        const auto equals = text.indexOf('=');
        if (equals > 0)
            variables.insert(QString::fromLocal8Bit(text.first(equals)),
                QString::fromLocal8Bit(text.sliced(equals + 1)));
    }
    return variables;
}

std::optional<QString> ProcessEnvironment::value(const QString& name)
{
    std::scoped_lock lock(environmentMutex);
    const char* value = getenv(name.toLocal8Bit().constData());
    return value ? std::optional(QString::fromLocal8Bit(value)) : std::nullopt;
}

bool ProcessEnvironment::setValue(const QString& name, const QString& value)
{
    std::scoped_lock lock(environmentMutex);
    return setenv(name.toLocal8Bit().constData(), value.toLocal8Bit().constData(), 1) == 0;
}

void ProcessEnvironment::remove(const QString& name)
{
    std::scoped_lock lock(environmentMutex);
    unsetenv(name.toLocal8Bit().constData());
}
