#include "Platform/Images/PdfContents.h"

#include "Platform/Base/AppError.h"

#include <qpdf/Buffer.hh>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFWriter.hh>

std::shared_ptr<QPDF> readPdf(const QByteArray& bytes)
{
    try {
        auto contents = std::make_shared<QPDF>();
        // They would go to the standard error output.
        contents->setSuppressWarnings(true);
        contents->processMemoryFile("document", bytes.constData(), size_t(bytes.size()));
        contents->getAllPages();
        // The first part of one that is made for the web would pass for a document without pages.
        if (!contents->getRoot().getKey("/Pages").isDictionary())
            throw AppError("Pdf", 1, "The list of pages is missing");
        return contents;
    } catch (const QPDFExc& error) {
        const bool isLocked = error.getErrorCode() == qpdf_e_password;
        throw AppError("Pdf", isLocked ? lockedPdf : 1, QString::fromUtf8(error.what()));
    } catch (const std::exception& error) {
        throw AppError("Pdf", 1, QString::fromUtf8(error.what()));
    }
}

QByteArray writtenPdf(QPDF& contents)
{
    QPDFWriter writer(contents);
    writer.setOutputMemory();
    writer.setPreserveEncryption(false);
    writer.write();
    const auto buffer = writer.getBufferSharedPointer();
    return QByteArray(
        reinterpret_cast<const char*>(buffer->getBuffer()), qsizetype(buffer->getSize()));
}
