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
};
