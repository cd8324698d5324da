#pragma once

#include "Platform/Base/Service.h"

#include <functional>
#include <QString>
#include <QStringList>

class QWidget;

/// A question or message in a window of its own. All texts are shown as plain text.
struct Alert {
    enum class Style { Information, Warning, Critical };
    /// The object name of the windows that ask.
    static constexpr auto windowName = "Alert";

    QString message;
    QString detail = {};
    Style style = Style::Information;
    /// In this order; the first is the default. None gives one button "好".
    QStringList buttons = {};
    /// Makes a widget shown below the text; called on the main thread. It goes with the window.
    std::function<QWidget*()> accessory = {};

    /// Shows it and answers the index of the button. On the main thread other tasks go on
    /// meanwhile; another thread waits without blocking the interface. Escape and the close button
    /// press "取消" or "Cancel", or the only button; else they do nothing.
    int ask() const;
};

/// Shows alerts. A test answers in its place.
class AlertPresenter : public Service<AlertPresenter> {
public:
    virtual int ask(const Alert& alert) = 0;
    static AlertPresenter& real();
};
