#pragma once

#include "Core/Updates/SignedUpdate.h"

#include <optional>
#include <QList>

/// One version that the publisher offers.
struct AppcastItem {
    SignedUpdate update;
    QString signature;
    /// Where the archive lies.
    QString url;
    /// Release notes, plain text.
    QString notes;
};

/// The publisher's list of versions, an RSS feed.
class Appcast {
public:
    /// Leaves out incomplete items. Throws an UpdateError when this is no feed.
    explicit Appcast(const QByteArray& feed);

    /// The newest rightly signed item above this build; nothing when the build is the newest.
    /// Throws when there are newer items and none of them passes.
    std::optional<AppcastItem> update(const QString& runningBuild, const QString& key) const;

private:
    QList<AppcastItem> m_items;
};
