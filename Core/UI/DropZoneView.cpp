/*
 * Collects file paths in a box, from a drop or from a file panel, and hands the resulting list to
 * `onFilesChanged`. A drop is filtered by `acceptedPaths` first, while a click or the space bar
 * opens the panel; both end in `takeFiles`. From there `setFiles` stores the list, and
 * `updateFileList` brings icon, labels and tool tip in line with it before it calls the callback.
 * As the callback sits at the end of that path, files set by the program are reported just like
 * those the user picks.
 */
#include "Core/UI/DropZoneView.h"

#include "Common/Views/Label.h"
#include "Platform/Base/Files/FileAddress.h"
#include "Platform/Base/Localized.h"
#include "Platform/Desktop/Dialogs/Alert.h"
#include "Platform/Desktop/Dialogs/FilePanel.h"
#include "Platform/Desktop/Look/AccessibleControls.h"
#include "Platform/Desktop/Look/ControlShapes.h"
#include "Platform/Desktop/Look/IconView.h"
#include "Platform/Desktop/Look/PlainText.h"
#include "Platform/Desktop/Look/SymbolIcon.h"

#include <QAccessible>
#include <QDir>
#include <QDragEnterEvent>
#include <QFileInfo>
#include <QKeyEvent>
#include <QMimeData>
#include <QVBoxLayout>

namespace {

constexpr int iconSize = 32;
constexpr int sideMargin = 12;

void tellOfRefused(QWidget* window, const QString& reason, const QStringList& names)
{
    Alert::tell(window, reason, localized("未添加：") + '\n' + names.join('\n'));
}

}

DropZoneView::DropZoneView(const Options& options, QWidget* parent)
    : QWidget(parent)
    , m_options(options)
    , m_iconView(new IconView({}, iconSize))
    , m_messageLabel(new Label({}, 12, QFont::Normal, SystemColor::SecondaryLabel))
    , m_fileListLabel(new Label({}, 12))
{
    setFixedHeight(options.height);
    setAcceptDrops(true);
    setFocusPolicy(Qt::StrongFocus);
    setProperty(accessibleRoleProperty, QAccessible::Button);
    setAttribute(Qt::WA_Hover);
    setCursor(Qt::PointingHandCursor);

    m_messageLabel->setWordWrap(true);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(sideMargin, 4, sideMargin, 4);
    layout->setSpacing(4);
    layout->addStretch();
    layout->addWidget(m_iconView, 0, Qt::AlignHCenter);
    for (auto* label : { m_messageLabel, m_fileListLabel }) {
        label->setAlignment(Qt::AlignCenter);
        // As labels they would be said for the window.
        label->setProperty(accessibleRoleProperty, QAccessible::Paragraph);
        // Ignoring the text's own width keeps a long file name from widening the window;
        // `showFileNames` cuts the name to fit instead.
        label->setSizePolicy(QSizePolicy::Ignored, QSizePolicy::Preferred);
        layout->addWidget(label);
    }
    layout->addStretch();
    m_messageLabel->setText(PlainText::wrapping(options.placeholder));
    // Nobody can have set `onFilesChanged` yet, so this first call only prepares the look of the
    // empty zone.
    updateFileList();
}

void DropZoneView::fitHint(int width)
{
    // Measures from the height in the options, not the current one, so a later call with a larger
    // width can make the zone lower again.
    setFixedHeight(std::max(m_options.height, layout()->totalHeightForWidth(width)));
}

void DropZoneView::setFiles(const QStringList& files)
{
    m_files = files;
    // A field for one file, which this may have been, stores an empty text for none.
    m_files.removeAll(QString());
    updateFileList();
}

QStringList DropZoneView::acceptedPaths(const QStringList& paths) const
{
    // Patterns are held against the file name alone. In a zone for one file that takes only PNG
    // images, "a.txt", "b.png" and "c.png" give just "b.png": the first is passed over, and the
    // loop ends at the first match.
    const auto patterns = namePatterns(m_options.allowedTypes);
    QStringList accepted;
    for (const auto& path : paths) {
        if (!patterns.isEmpty() && !QDir::match(patterns, QFileInfo(path).fileName()))
            continue;
        accepted << path;
        if (!m_options.allowMultiple)
            break;
    }
    return accepted;
}

void DropZoneView::clickToSelect()
{
    const FilePanel panel {
        .kind = FilePanel::Kind::OpenFile,
        .allowedTypes = m_options.allowedTypes,
        .allowsMultiple = m_options.allowMultiple,
    };
    // An empty answer must not reach `takeFiles`, which in a zone for one file would replace the
    // present file with nothing.
    panel.choose(this, [this](const QStringList& paths) {
        if (!paths.isEmpty())
            takeFiles(paths);
    });
}

void DropZoneView::takeFiles(const QStringList& files)
{
    // With several allowed, a zone holding a and b that takes c holds a, b and c; otherwise c
    // alone remains.
    setFiles(m_options.allowMultiple ? m_files + files : files);
}

/// The zone may show no more than a number, and people would believe that all of them are in it.
void DropZoneView::tellOfOthers(const QStringList& dropped, const QStringList& accepted)
{
    QStringList names;
    for (const auto& path : dropped) {
        if (!accepted.contains(path))
            names.append(QFileInfo(path).fileName());
    }
    if (names.isEmpty())
        return;
    // Where one file was taken, `acceptedPaths` stopped there, so the number is the reason to
    // give. In the other cases it went through all paths, and only the type can have kept one out.
    const auto isForOne = !m_options.allowMultiple && !accepted.isEmpty();
    tellOfRefused(window(),
        isForOne ? localized("只能选择一个文件。") : localized("不能选择这种类型的文件。"), names);
}

void DropZoneView::updateFileList()
{
    const auto isEmpty = m_files.isEmpty();
    m_iconView->setIcon(isEmpty ? symbolIcon("folder", SystemColor::SecondaryLabel)
                                : symbolIcon("checkmark.circle.fill", SystemColor::Green));
    m_messageLabel->setVisible(isEmpty);
    m_fileListLabel->setVisible(!isEmpty);
    showFileNames();
    if (onFilesChanged)
        onFilesChanged(m_files);
}

void DropZoneView::showFileNames()
{
    // For an empty list this gives a count of 0, which stays unseen because the label is hidden
    // then; screen readers get the placeholder instead.
    const auto text = m_files.size() == 1 ? QFileInfo(m_files.first()).fileName()
                                          : localized("%d 个文件", m_files.size());
    // Cutting in the middle keeps the extension readable. The result depends on the current width,
    // which is why `resizeEvent` calls this method again.
    m_fileListLabel->setText(
        m_fileListLabel->fontMetrics().elidedText(text, Qt::ElideMiddle, width() - 2 * sideMargin));
    setToolTip(PlainText::toolTip(m_files.join(u'\n')));
    setAccessibleDescription(m_files.isEmpty() ? m_options.placeholder : text);
}

void DropZoneView::setHighlighted(bool isHighlighted)
{
    m_isHighlighted = isHighlighted;
    update();
}

bool DropZoneView::event(QEvent* event)
{
    // `paintEvent` draws the outline thicker and in the accent color while the zone has the focus,
    // so both changes need a repaint.
    if (event->type() == QEvent::FocusIn || event->type() == QEvent::FocusOut)
        update();
    return QWidget::event(event);
}

void DropZoneView::paintEvent(QPaintEvent*)
{
    QPainter painter(this);
    const auto isMarked = m_isHighlighted || hasFocus();
    const QPen pen(isMarked ? SystemColor(SystemColor::Accent).color()
                            : SystemColor(SystemColor::Outline).color(),
        isMarked ? 2 : 1);
    ControlShapes::box(painter, rect(), SystemColor(SystemColor::TextBackground).color(), pen, 6);
}

void DropZoneView::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    showFileNames();
}

void DropZoneView::keyPressEvent(QKeyEvent* event)
{
    if (event->key() == Qt::Key_Space)
        clickToSelect();
    else
        QWidget::keyPressEvent(event);
}

void DropZoneView::mouseReleaseEvent(QMouseEvent* event)
{
    // Letting go outside the zone does nothing, so a press can still be called off by moving the
    // pointer away.
    if (event->button() == Qt::LeftButton && rect().contains(event->position().toPoint()))
        clickToSelect();
}

void DropZoneView::dragEnterEvent(QDragEnterEvent* event)
{
    // Any drag is welcomed here without a look at its contents; `dropEvent` does the checking, and
    // can then tell the user why something was refused.
    setHighlighted(true);
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

void DropZoneView::dragLeaveEvent(QDragLeaveEvent*) { setHighlighted(false); }

void DropZoneView::dropEvent(QDropEvent* event)
{
    setHighlighted(false);
    const auto addresses = event->mimeData()->urls();
    // One address without a local path refuses the whole drop: of three files with one on a
    // server, none is added, and the message names all three.
    const auto dropped = FileAddress::localPaths(addresses);
    // Those on a phone, a server or a web page have no path.
    if (dropped.size() != addresses.size()) {
        QStringList names;
        for (const auto& address : addresses)
            names.append(PlainText::name(address.toDisplayString(QUrl::PreferLocalFile)));
        tellOfRefused(window(), localized("请先把这些文件复制到这台电脑的文件夹中。"), names);
        return event->ignore();
    }
    const auto accepted = acceptedPaths(dropped);
    // Comes before the test for an empty list, so that a drop of which nothing fits is explained,
    // too.
    tellOfOthers(dropped, accepted);
    if (accepted.isEmpty())
        return event->ignore();
    // Reporting a copy keeps the program the files come from from treating the drop as a move and
    // deleting its originals.
    event->setDropAction(Qt::CopyAction);
    event->accept();
    takeFiles(accepted);
}
