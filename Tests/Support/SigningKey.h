#pragma once

#include <QString>

/// The private key in a file that OpenSSL wrote, in the form that signs plugins. Without a file,
/// that of this build.
QString signingKey(const QString& file = {});
