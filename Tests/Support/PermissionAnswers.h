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
        // Asks for a permission of the desktop, where there is none and nobody sees the question.
        if (alert.buttons.value(0) == localized("打开系统设置")
            && QGuiApplication::platformName() == "offscreen")
            return 1;
        return AlertPresenter::real().ask(alert);
    }

private:
    const bool m_isAllowed;
    Substitute<AlertPresenter> m_substitute { *this };
};
