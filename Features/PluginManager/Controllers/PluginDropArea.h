#pragma once

#include <QStackedWidget>

/// Packages of plugins can be dropped on whatever it shows.
class PluginDropArea : public QStackedWidget {
    Q_OBJECT
public:
    PluginDropArea();

Q_SIGNALS:
    void packageDropped(const QString& path);

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dropEvent(QDropEvent* event) override;

private:
    void accept(QDropEvent& event) const;

    /// What is being dragged. Looked at once: its disk may be slow.
    QString m_package;
};
