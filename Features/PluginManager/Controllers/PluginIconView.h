#pragma once

#include <optional>
#include <QImage>
#include <QWidget>

/// A plugin's picture: its own file, else the one of the store, else that of the application. It is
/// looked for when the view is painted first.
class PluginIconView : public QWidget {
    Q_OBJECT
public:
    explicit PluginIconView(int size, int cornerRadius = 0);

    void setIcon(const std::optional<QString>& localPath, const std::optional<QString>& remoteURL);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    void findPicture();
    void setPicture(const QImage& picture);

    const int m_size;
    const int m_cornerRadius;
    std::optional<QString> m_localPath;
    std::optional<QString> m_remoteURL;
    bool m_isFound = false;
    /// The address whose picture is still wanted.
    QString m_pendingRemoteURL;
    /// Without one the application's icon is shown.
    QImage m_picture;
};
