#pragma once

#include <exception>
#include <QByteArray>
#include <QString>

/// A failure with the sentence that the user reads.
class AppError : public std::exception {
public:
    AppError(QString domain, int code, QString text = {});

    const QString& domain() const { return m_domain; }
    int code() const { return m_code; }
    virtual QString text() const { return m_text; }

    const char* what() const noexcept override;

private:
    QString m_domain;
    int m_code;
    QString m_text;
    mutable QByteArray m_what;
};

/// The sentence of any failure, whatever its type.
QString errorText(const std::exception& error);
QString errorText(const std::exception_ptr& error);
