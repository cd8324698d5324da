#pragma once

#include <QWidget>

class IconView;
class Label;
class QVBoxLayout;

/// A symbol and a sentence in the middle of a place that has nothing else to show.
class EmptyStateView : public QWidget {
    Q_OBJECT
public:
    /// The symbol's middle lies `rise` above that of the view.
    explicit EmptyStateView(int rise = 40, QWidget* parent = nullptr);

    void setMessage(const QString& symbol, const QString& title, const QString& advice = {});
    /// A button below the texts.
    void addControl(QWidget* control);

private:
    IconView* m_icon;
    Label* m_title;
    Label* m_advice;
    QVBoxLayout* m_column;
};
