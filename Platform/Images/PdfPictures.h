#pragma once

#include "Platform/Images/PdfDocument.h"

#include <QBuffer>
#include <QImage>

class QPdfDocument;

/// Draws pages of a document, each upright and as large as its paper, with what has been written
/// into forms and notes.
class PdfPictures {
public:
    explicit PdfPictures(const PdfDocument& document);
    ~PdfPictures();

    /// On white. Null when the picture would have no pixel or take more than 1 GiB.
    QImage page(int number, double dotsPerInch) const;

private:
    QBuffer m_buffer;
    std::unique_ptr<QPdfDocument> m_document;
};
