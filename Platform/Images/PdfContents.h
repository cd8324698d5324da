#pragma once

#include <memory>
#include <QByteArray>

class QPDF;

/// The code of an AppError: the document asks for a password.
constexpr int lockedPdf = 2;

/// The objects of a PDF, read from the bytes as they are needed: they have to stay. Throws an
/// AppError when they are no PDF, or a locked one.
std::shared_ptr<QPDF> readPdf(const QByteArray& bytes);

/// The whole document as the bytes of a file, without protection.
QByteArray writtenPdf(QPDF& contents);
