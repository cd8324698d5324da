#include "Common/Views/ViewController.h"

#include <QEvent>

ViewController::ViewController(QObject* parent)
    : QObject(parent)
{
}

ViewController::~ViewController()
{
    if (m_view)
        m_view->removeEventFilter(this);
    delete m_view;
}

QWidget* ViewController::view()
{
    if (!m_view) {
        m_view = makeView();
        m_view->installEventFilter(this);
        viewDidLoad();
    }
    return m_view;
}

bool ViewController::eventFilter(QObject* watched, QEvent* event)
{
    // Spontaneous ones come from the window manager, when the window is minimised and restored.
    if (watched == m_view && !event->spontaneous()) {
        if (event->type() == QEvent::Show)
            viewWillAppear();
        else if (event->type() == QEvent::Hide)
            viewWillDisappear();
    }
    return QObject::eventFilter(watched, event);
}
