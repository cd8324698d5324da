#pragma once

#include <QList>
#include <QPointer>
#include <QWidget>

/// Follows the program's windows. The program is an agent of the desktop that becomes an ordinary
/// application while one of its normal windows is in use.
class WindowRules : public QObject {
    Q_OBJECT
public:
    enum class ActivationPolicy { Accessory, Regular };

    WindowRules();

    ActivationPolicy activationPolicy() const { return m_policy; }

    /// Neither an alert or one of the toolkit's panels nor a menu, a hint or a tool window.
    static bool isNormal(const QWidget& window);
    /// The normal windows that are open, the last used one first.
    QList<QWidget*> openWindows() const;

    enum class WayBack { OurIcon, Taskbar };
    /// Takes all windows off the screen until `showHidden`. Without our icon in a panel they are
    /// only minimised, or nobody would find them again.
    void hideAll(WayBack way);
    void showHidden();
    /// For a program that is ending: also what is minimised leaves the taskbar.
    void hideForGood();

    bool eventFilter(QObject* watched, QEvent* event) override;

Q_SIGNALS:
    /// A normal window has got the keys.
    void activated(QWidget* window);

private:
    void updateActivationPolicyForKeyWindow(QWidget& window);
    void updateActivationPolicyAfterWindowClose();

    ActivationPolicy m_policy = ActivationPolicy::Accessory;
    /// In the order of their last use.
    QList<QPointer<QWidget>> m_usedWindows;
    QList<QPointer<QWidget>> m_hiddenWindows;
};
