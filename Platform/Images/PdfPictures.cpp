#include "Platform/Images/PdfPictures.h"

#include "Platform/Images/PdfContents.h"

#include <cmath>
#include <QPainter>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFAcroFormDocumentHelper.hh>
#include <qpdf/QPDFPageDocumentHelper.hh>
#include <QPdfDocument>

namespace {

/// The document in the form in which Qt draws whole pages: it applies the crop box by itself, and
/// leaves form fields out.
QByteArray drawable(const PdfDocument& document)
{
    const auto contents = readPdf(document.bytes());
    QPDFPageDocumentHelper pages(*contents);
    for (auto& page : pages.getAllPages()) {
        auto object = page.getObjectHandle();
        auto paper = page.getMediaBox(true);
        if (!paper.isNull())
            object.replaceKey("/CropBox", paper);
    }
    QPDFAcroFormDocumentHelper(*contents).generateAppearancesIfNeeded();
    pages.flattenAnnotations();
    return writtenPdf(*contents);
}

}

PdfPictures::PdfPictures(const PdfDocument& document)
    : m_document(std::make_unique<QPdfDocument>())
{
    // Qt takes a document without pages for none.
    if (document.pageCount() == 0)
        return;
    m_buffer.setData(drawable(document));
    m_buffer.open(QIODevice::ReadOnly);
    m_document->load(&m_buffer);
}

PdfPictures::~PdfPictures() = default;

QImage PdfPictures::page(int number, double dotsPerInch) const
{
    constexpr double mostPixels = 256 * 1024 * 1024;
    const double scale = dotsPerInch / 72;
    const auto paper = m_document->pagePointSize(number - 1);
    const double width = std::floor(paper.width() * scale);
    const double height = std::floor(paper.height() * scale);
    // Written so that a number that is none fails, too.
    if (!(width >= 1 && height >= 1 && width * height <= mostPixels))
        return {};
    const QSize size { int(width), int(height) };
    QImage picture(size, QImage::Format_RGB32);
    if (picture.isNull())
        return {};
    picture.setDotsPerMeterX(qRound(dotsPerInch / 0.0254));
    picture.setDotsPerMeterY(picture.dotsPerMeterX());
    picture.fill(Qt::white);
    QPainter(&picture).drawImage(0, 0, m_document->render(number - 1, size));
    return picture;
}
