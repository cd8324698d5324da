/*
 * Turns a failure of any type into one sentence, preferring text() of our own errors to what().
 */
#include "Platform/Base/AppError.h"

#include "Platform/Base/Localized.h"

#include <new>

AppError::AppError(QString domain, int code, QString text)
    : m_domain(std::move(domain))
    , m_code(code)
    , m_text(std::move(text))
{
}

const char* AppError::what() const noexcept
{
    try {
        // Kept in the object, since the pointer must outlive this call; the next call replaces it.
        m_what = text().toUtf8();
        return m_what.constData();
    } catch (...) {
        return "AppError";
    }
}

QString errorText(const std::exception& error)
{
    if (const auto* appError = dynamic_cast<const AppError*>(&error))
        return appError->text();
    if (dynamic_cast<const std::bad_alloc*>(&error))
        return localized("内存不足。");
    return QString::fromUtf8(error.what());
}

QString errorText(const std::exception_ptr& error)
{
    // Rethrowing a null pointer is undefined, so it counts as no failure.
    if (!error)
        return {};
    try {
        std::rethrow_exception(error);
    } catch (const std::exception& known) {
        return errorText(known);
    } catch (...) {
        return QStringLiteral("Unknown error");
    }
}
