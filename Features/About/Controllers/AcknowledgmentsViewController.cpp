#include "Features/About/Controllers/AcknowledgmentsViewController.h"

#include "Platform/Base/Bundle.h"
#include "Platform/Base/Files/Files.h"
#include "Platform/Base/Localized.h"
#include "Platform/Base/Log.h"
#include "Platform/Desktop/Look/ReadableText.h"
#include "Platform/Desktop/Look/RichText.h"

#include <QTextEdit>

QWidget* AcknowledgmentsViewController::makeView() { return m_text = new QTextEdit; }

void AcknowledgmentsViewController::viewDidLoad()
{
    makeReadable(*m_text);
    m_text->setAccessibleName(localized("致谢"));
    m_text->setFrameShape(QFrame::NoFrame);
    m_text->document()->setDocumentMargin(16);
    loadAcknowledgments();
}

void AcknowledgmentsViewController::loadAcknowledgments()
{
    const auto file = Bundle::main().resource("About/Acknowledgments.rtf");
    if (!file)
        return;
    try {
        RichText::read(Files::contents(*file), *m_text->document());
        // Reading has left it at the end, and the view opens where it is.
        m_text->moveCursor(QTextCursor::Start);
    } catch (const FileError& error) {
        Log::warning("[Acknowledgments] ", error);
    }
}
