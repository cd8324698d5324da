#include "Platform/Desktop/Input/WordListPlace.h"

#include <QGuiApplication>
#include <QInputMethod>
#include <QScreen>
#include <QWindow>

namespace {

/// From a place in the window to one that Qt takes for where this is on the screen, in its pixels.
QTransform toPixels(const QWindow& window)
{
    const QPointF corner = window.mapFromGlobal(window.screen()->geometry().topLeft());
    const auto scale = window.devicePixelRatio();
    return QTransform::fromTranslate(-corner.x(), -corner.y()) * QTransform::fromScale(scale, scale)
        * QTransform::fromTranslate(corner.x(), corner.y());
}

}

WordListPlace::WordListPlace()
{
    // Others know of the enlargement.
    if (qgetenv("QT_IM_MODULE") == "ibus" && QGuiApplication::platformName() == "xcb")
        connect(QGuiApplication::inputMethod(), &QInputMethod::cursorRectangleChanged, this,
            &WordListPlace::correct);
}

void WordListPlace::correct()
{
    const auto* window = QGuiApplication::focusWindow();
    if (!window)
        return;
    auto& inputMethod = *QGuiApplication::inputMethod();
    if (inputMethod.inputItemTransform() != m_corrected)
        m_inWindow = inputMethod.inputItemTransform();
    m_corrected = m_inWindow * toPixels(*window);
    // Comes back here, and then changes nothing.
    inputMethod.setInputItemTransform(m_corrected);
}
