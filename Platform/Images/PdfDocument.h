#pragma once

#include <memory>
#include <optional>
#include <QByteArray>
#include <QStringList>

class QPDF;

/// A PDF in memory. Pages count from 1.
class PdfDocument {
public:
    /// Throws an AppError when the bytes are no PDF, or one that asks for a password.
    explicit PdfDocument(QByteArray bytes);

    int pageCount() const;
    enum class Pictures { Checked, PassedOver };
    /// Is all there that these pages show? A bad disk or a broken download may have taken some of
    /// it.
    bool areWhole(const QList<int>& pages, Pictures pictures = Pictures::Checked) const;
    /// "Title", "Author" and so on, when it is a text.
    std::optional<QString> attribute(const char* name) const;
    /// When it is a list of texts.
    std::optional<QStringList> attributeList(const char* name) const;
    /// Of each page that is asked for; all lines end with a line feed.
    QStringList texts(int firstPage, int lastPage) const;

    const QByteArray& bytes() const { return m_bytes; }
    QPDF& contents() const { return *m_contents; }

private:
    // The contents are read from the bytes as they are needed.
    QByteArray m_bytes;
    std::shared_ptr<QPDF> m_contents;
};
