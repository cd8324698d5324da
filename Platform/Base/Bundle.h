#pragma once

#include "Platform/Base/Values/Value.h"

/// The folder tree that all programs of one build lie in, or an extension's own one inside it.
class Bundle {
public:
    /// The bundle around the running program; for a program that lies in none, the one that the
    /// variable TEVOLTA_BUNDLE names.
    static const Bundle& main();

    /// `contents` is the folder that holds Info.plist.
    explicit Bundle(QString contents);

    /// The one whose program lies at this path; small programs of a bundle lie elsewhere in it.
    static std::optional<Bundle> ofProgram(const QString& path);

    /// The folder `Contents`.
    const QString& path() const { return m_path; }
    QString identifier() const;
    /// As its users know it.
    QString name() const;
    /// The program that it is made for.
    QString program() const;
    /// An entry of Info.plist.
    std::optional<Value> info(const QString& key) const;
    /// An entry of Info.plist that is a text which isn't empty.
    std::optional<QString> setting(const QString& key) const;
    /// The path of a file or folder below `Resources`, when it exists.
    std::optional<QString> resource(const QString& name) const;
    /// The folder with the small programs: the helper, the installers.
    QString helperPrograms() const;
    QList<Bundle> plugIns() const;
    /// "zh" or "en": the language of the interface.
    static QString preferredLanguage();

private:
    QString m_path;
    Value m_info;
};
