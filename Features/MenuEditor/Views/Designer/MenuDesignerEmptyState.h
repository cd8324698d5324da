#pragma once

#include <QWidget>

class IconView;
class Label;

/// Lies over a designer without rows and tells what to do. Clicks and drops go through it.
class MenuDesignerEmptyState : public QWidget {
    Q_OBJECT
public:
    explicit MenuDesignerEmptyState(QWidget* parent = nullptr);

    void showEmptyMenu();
    void showNoMatch();

private:
    void show(const QString& symbol, const QString& title, const QString& advice);

    IconView* m_icon;
    Label* m_title;
    Label* m_advice;
};
