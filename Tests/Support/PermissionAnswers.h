#pragma once

#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Tests/Support/Substitute.h"

#include <QGuiApplication>

/// Answers the questions about permissions; all other alerts are shown.
class PermissionAnswers : public AlertPresenter {
public:
    explicit PermissionAnswers(bool isAllowed)
        : m_isAllowed(isAllowed)
    {
    }

    int ask(const Alert& alert) override
    {
        if (alert.message == localized("请求权限"))
            return m_isAllowed ? 0 : 1;
        // Such as one that the desktop lacks a service. Nobody sees it there.
        if (alert.style == Alert::Style::Warning && QGuiApplication::platformName() == "offscreen")
            return int(alert.buttons.size()) - 1;
        return AlertPresenter::real().ask(alert);
    }

    /// A form goes on below its message, as in the application.
    void present(const Alert& alert, QWidget* owner, Alert::Completion completion) override
    {
        if (owner)
            AlertPresenter::real().present(alert, owner, std::move(completion));
        else
            AlertPresenter::present(alert, owner, std::move(completion));
    }

private:
    const bool m_isAllowed;
    Substitute<AlertPresenter> m_substitute { *this };
};
