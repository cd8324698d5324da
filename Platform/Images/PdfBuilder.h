#pragma once

#include "Platform/Images/PdfDocument.h"

#include <vector>

/// Puts pages of other documents together to a new one, forms, notes and the links between them
/// included.
class PdfBuilder {
public:
    PdfBuilder();

    void add(const PdfDocument& document);
    /// In this order, repeats included.
    void add(const PdfDocument& document, const QList<int>& pages);

    QByteArray bytes();

private:
    // The pages are read from them while the new document is written.
    std::vector<PdfDocument> m_sources;
    std::shared_ptr<QPDF> m_contents;
};
