#pragma once

#include <optional>
#include <QString>

/// The machine and the account that the program runs under.
namespace SystemInformation {

/// Such as "6.1.0-18-amd64".
QString kernelRelease();
QString hostName();
QString userName();
/// The login name where the account has no other.
QString fullUserName();
int processorCount();
/// Seconds since the start of the machine, sleep included.
double uptime();

struct Space {
    quint64 total = 0;
    quint64 available = 0;
};
/// Only what nothing uses counts as available, not what the system could clear.
Space memory();
/// Of the file system that holds the path. Throws when it can't be asked.
Space disk(const QString& path);

/// Empty when the machine doesn't tell.
QString deviceModel();
/// Does the machine describe itself at all? Small ones and containers don't.
bool hasDescription();
/// Nothing without the right to read it, which only root has on most machines.
std::optional<QString> serialNumber();
/// The same for all users, as a UUID.
std::optional<QString> machineId();

/// The disk that a file system lies on, such as "/dev/sda1". Nothing when it lies on none.
std::optional<QString> diskDevice(const QString& path);
/// The UUID of a partition or of its file system.
std::optional<QString> diskId(const QString& device);

/// Such as "de_DE".
QString locale();
QString timeZone();

}
