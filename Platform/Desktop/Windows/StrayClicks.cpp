#include "Platform/Desktop/Windows/StrayClicks.h"

#include <QElapsedTimer>
#include <QEvent>
#include <QWindow>

namespace {

class Filter : public QObject {
public:
    using QObject::QObject;

    bool eventFilter(QObject*, QEvent* event) override
    {
        switch (event->type()) {
        case QEvent::Show: m_timeInSight.invalidate(); return false;
        case QEvent::Expose:
            if (!m_timeInSight.isValid())
                m_timeInSight.start();
            return false;
        case QEvent::MouseButtonPress:
        case QEvent::MouseButtonDblClick:
            return !m_timeInSight.isValid()
                || !m_timeInSight.hasExpired(StrayClicks::unreadTime.count());
        default: return false;
        }
    }

private:
    QElapsedTimer m_timeInSight;
};

}

void StrayClicks::ignore(QWindow& window) { window.installEventFilter(new Filter(&window)); }
