#pragma once

#include <QStringList>

/// What came out when a plugin's signature was checked.
class PluginSignatureResult {
public:
    enum Kind {
        MissingFiles,
        UnsupportedVersion,
        Error,
        /// Not checked yet.
        Pending,
        Valid,
        Unsigned,
        InvalidSignature,
        CorruptedSignatureFile,
    };

    /// The detail belongs to the first three: paths, a version, a reason.
    PluginSignatureResult(Kind kind = Pending, QString detail = {})
        : kind(kind)
        , detail(std::move(detail))
    {
    }

    bool isValid() const { return kind == Valid; }
    QString description() const;

    Kind kind;
    QString detail;
};
