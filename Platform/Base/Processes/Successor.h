#pragma once

#include <QStringList>

/// Prepares a program that starts when this process has ended, however it ends. By then all locks
/// of this process are free.
void startAfterThisProcess(const QString& program, const QStringList& arguments = {});
