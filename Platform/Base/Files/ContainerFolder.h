#pragma once

#include <QString>

/// The folder that holds all data of this user: the one that the variable TEVOLTA_CONTAINER
/// names, else `group.net.brenlow.Tevolta.pro` in the user's data folder. Made with mode 0700
/// when it is missing; the variable is read at each call.
QString containerFolder();

/// For what lasts no longer than the user's session. It has room when the disk of the data is full.
/// Each container has one of its own, inside it where the session offers no such place.
QString sessionFolder();
