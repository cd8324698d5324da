#pragma once

#include "Common/Views/EditCommand.h"

#include <QPointer>
#include <QWidget>

/// Makes and runs the contents of a window, a tab or a pane.
class ViewController : public QObject, public EditCommandTarget {
    Q_OBJECT
public:
    explicit ViewController(QObject* parent = nullptr);
    ~ViewController() override;

    /// Made on first use.
    QWidget* view();
    bool isViewLoaded() const { return m_view; }

    /// Writes at once what the user has typed and what would be saved a little later.
    virtual void commitPendingEdits() { }

    bool eventFilter(QObject* watched, QEvent* event) override;

protected:
    /// The view before it is filled; a plain one unless a subclass makes its own.
    virtual QWidget* makeView() { return new QWidget; }
    /// Fills the view.
    virtual void viewDidLoad() { }
    virtual void viewWillAppear() { }
    virtual void viewWillDisappear() { }

private:
    QPointer<QWidget> m_view;
};
