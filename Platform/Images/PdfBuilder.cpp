#include "Platform/Images/PdfBuilder.h"

#include "Platform/Images/PdfContents.h"

#include <numeric>
#include <qpdf/QPDF.hh>
#include <qpdf/QPDFAcroFormDocumentHelper.hh>
#include <qpdf/QPDFPageObjectHelper.hh>

PdfBuilder::PdfBuilder()
    : m_contents(std::make_shared<QPDF>())
{
    m_contents->setSuppressWarnings(true);
    m_contents->emptyPDF();
}

void PdfBuilder::add(const PdfDocument& document)
{
    QList<int> pages(document.pageCount());
    std::iota(pages.begin(), pages.end(), 1);
    add(document, pages);
}

void PdfBuilder::add(const PdfDocument& document, const QList<int>& pages)
{
    m_sources.push_back(document);
    auto& source = document.contents();
    const auto& sourcePages = source.getAllPages();
    QPDFAcroFormDocumentHelper sourceForms(source);
    QPDFAcroFormDocumentHelper forms(*m_contents);
    for (const int number : pages) {
        const auto& page = sourcePages.at(size_t(number - 1));
        // Pages often share one list of all pictures, and each would bring all of them.
        QPDFPageObjectHelper(page).removeUnreferencedResources();
        m_contents->addPage(page, false);
        forms.fixCopiedAnnotations(m_contents->getAllPages().back(), page, sourceForms);
    }
    // Some documents leave it to the reader to draw what has been written into the fields.
    if (sourceForms.getNeedAppearances())
        forms.setNeedAppearances(true);
}

QByteArray PdfBuilder::bytes() { return writtenPdf(*m_contents); }
