#pragma once

#include <QIcon>
#include <QWidget>

/// Shows a picture or symbol at a fixed size. Unlike a label with a pixmap it stays sharp on every
/// screen and follows light and dark.
class IconView : public QWidget {
    Q_OBJECT
public:
    explicit IconView(const QIcon& icon, int size, QWidget* parent = nullptr);

    void setIcon(const QIcon& icon);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    QIcon m_icon;
};
