#include "Tests/Gallery/SilentControls.h"

#include "Platform/Desktop/Dialogs/Alert.h"

#include <QAccessible>
#include <QSet>
#include <QTextEdit>

namespace {

QString spokenName(QAccessibleInterface& control)
{
    // A list of choices is called like the chosen one.
    if (control.role() != QAccessible::ComboBox)
        return control.text(QAccessible::Name);
    const auto labels = control.relations(QAccessible::Label);
    return labels.isEmpty() ? QString() : labels.first().first->text(QAccessible::Name);
}

/// One that tells what can be done with the control.
bool isFitting(QAccessible::Role role)
{
    constexpr std::array empty { QAccessible::NoRole, QAccessible::Client, QAccessible::Pane,
        QAccessible::LayeredPane, QAccessible::Window, QAccessible::Whitespace };
    return std::ranges::find(empty, role) == empty.end();
}

bool takesKeys(const QWidget& widget)
{
    // The toolkit's colour panel says the colours by the fields beside them.
    return widget.focusPolicy() & Qt::TabFocus && !widget.focusProxy()
        && !widget.inherits("QWellArray");
}

}

QStringList silentControls(const QWidget& window)
{
    QStringList silent;
    const auto tell = [&](const QWidget& widget, const char* fault) {
        silent.append(
            QString("%1 %2: %3").arg(widget.metaObject()->className(), widget.objectName(), fault));
    };
    QSet<QString> names;
    for (auto* widget : window.findChildren<QWidget*>()) {
        if (!widget->isVisibleTo(&window) || !takesKeys(*widget))
            continue;
        auto* control = QAccessible::queryAccessibleInterface(widget);
        if (spokenName(*control).isEmpty())
            tell(*widget, "no name");
        const auto spoken = QStringList { spokenName(*control), QString::number(control->role()),
            control->text(QAccessible::Description) }
                                .join('\n');
        if (names.contains(spoken))
            tell(*widget, "sounds like another one");
        names.insert(spoken);
        if (!isFitting(control->role()))
            tell(*widget, "no role");
    }
    if (window.objectName() == QLatin1String(Alert::windowName)) {
        for (const auto* text : window.findChildren<QTextEdit*>()) {
            if (!window.accessibleDescription().contains(text->toPlainText()))
                tell(*text, "not in the description");
        }
    }
    return silent;
}
