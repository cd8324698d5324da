/*
 * Lets the user pick a colour in Qt's own colour dialog. The pick with an owner hands over to the
 * shared presenter, which fits the dialog's buttons to the panel and the display, and remembers
 * the last colour picked for panels that bring none.
 */
#include "Platform/Desktop/Dialogs/ColorPanel.h"

#include "Platform/Desktop/Dialogs/PanelAnswer.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Windows/DesktopWindows.h"
#include "Platform/Desktop/Windows/XDisplay.h"

#include <QColorDialog>
#include <QDialogButtonBox>
#include <QPushButton>

namespace {

/// Under Wayland it finds black everywhere, and misses the clicks on other programs.
void hideScreenPicker(const QColorDialog& dialog)
{
    // The button is found by its caption, so the text has to be the toolkit's own, translated in
    // the same way.
    for (auto* button : dialog.findChildren<QPushButton*>()) {
        if (button->text() == QColorDialog::tr("&Pick Screen Color"))
            button->hide();
    }
}

class WindowPresenter : public ColorPanelPresenter {
public:
    void present(
        const ColorPanel& panel, QWidget* owner, ColorPanel::Completion completion) override
    {
        auto* dialog = new QColorDialog(panel.color.value_or(m_lastColor), owner);
        dialog->setAttribute(Qt::WA_DeleteOnClose);
        // The buttons sought below are widgets of Qt's own dialog, which a native one doesn't
        // have.
        dialog->setOption(QColorDialog::DontUseNativeDialog);
        dialog->setOption(QColorDialog::ShowAlphaChannel, panel.showsAlpha);
        if (!panel.title.isEmpty())
            dialog->setWindowTitle(PlainText::windowTitle(panel.title));
        auto* buttons = dialog->findChild<QDialogButtonBox*>();
        if (!panel.color && buttons)
            delete buttons->button(QDialogButtonBox::Cancel);
        if (!XDisplay::hasAllWindows())
            hideScreenPicker(*dialog);
        QObject::connect(dialog, &QDialog::finished, dialog,
            [this, dialog, completion, before = panel.color](int result) {
                // Cancelling gives back the colour from before and leaves m_lastColor alone.
                // Without one, Escape too picks what is shown.
                if (result == QDialog::Rejected && before)
                    return completion(*before);
                m_lastColor = dialog->currentColor();
                completion(m_lastColor);
            });
        DesktopWindows::openPanel(*dialog, owner);
    }

private:
    QColor m_lastColor = Qt::black;
};

}

QColor ColorPanel::pick() const
{
    return waitForPanel<ColorPanel, QColor>(*this, &ColorPanel::pick);
}

void ColorPanel::pick(QWidget* owner, Completion completion) const
{
    ColorPanelPresenter::shared().present(*this, owner, std::move(completion));
}

ColorPanelPresenter& ColorPanelPresenter::real()
{
    static auto* presenter = new WindowPresenter;
    return *presenter;
}
