#pragma once

#include <QObject>
#include <QSet>
#include <QString>

/// The application's icon in docks: the badge on it, and requests for the user's attention. On the
/// main thread.
class DockTile : public QObject {
public:
    enum class Attention {
        /// For about a second.
        Informational,
        /// Until the application is activated.
        Critical,
    };

    static DockTile& shared();

    /// Empty without a badge. Docks show whole numbers only.
    const QString& badge() const { return m_badge; }
    void setBadge(const QString& text);

    /// Answers the number of the request. Nothing is to be seen of it while the application is in
    /// use.
    qint64 requestAttention(Attention attention);
    void cancelRequest(qint64 number);

private:
    DockTile();

    void endRequests();
    void showAttention(bool isWanted);
    void announce() const;

    QString m_badge;
    qint64 m_lastRequest = 0;
    QSet<qint64> m_requests;
};
