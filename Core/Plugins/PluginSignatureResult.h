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
        MissingFolder,
    };

    /// The detail belongs to the first three: paths, a version, a reason.
    PluginSignatureResult(Kind kind = Pending, QString detail = {})
        : kind(kind)
        , detail(std::move(detail))
    {
    }

    bool isValid() const { return kind == Valid; }
    /// For the log.
    QString description() const;
    /// What is wrong and what can be done about it, as the user reads it.
    QString explanation() const;
    /// How plugins run whatever their signature.
    static QString wayOut();

    Kind kind;
    QString detail;
};
