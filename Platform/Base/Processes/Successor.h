#pragma once

#include <QStringList>

/// Prepares a program that starts when this process has ended, however it ends. By then all locks
/// of this process are free.
void startAfterThisProcess(const QString& program, const QStringList& arguments = {});

/// For the very end. A thread that waits for a disk can keep the rest of this process for hours.
void letSuccessorStart();
