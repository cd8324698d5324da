/*
 * Builds a German locale in a temporary folder and switches the C library's number and time
 * formats to it for the life of an object.
 */
#pragma once

#include <clocale>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

/// The process runs for somebody who writes "2,75" and "Mittwoch".
class GermanFormats {
public:
    GermanFormats()
    {
        const auto name = QStringLiteral("de_DE.UTF-8");
        qputenv("LOCPATH", m_locales.path().toUtf8());
        // Compiled here, so the machine needn't have the locale installed; setlocale() finds it
        // through LOCPATH.
        QProcess::execute("localedef", { "-i", "de_DE", "-f", "UTF-8", m_locales.filePath(name) });
        for (const int formats : { LC_NUMERIC, LC_TIME })
            QVERIFY(std::setlocale(formats, name.toUtf8().constData()));
    }
    ~GermanFormats()
    {
        // The folder is a member and goes after this body, when the locale is no longer in use.
        qunsetenv("LOCPATH");
        for (const int formats : { LC_NUMERIC, LC_TIME })
            std::setlocale(formats, "C");
    }
    GermanFormats(const GermanFormats&) = delete;
    GermanFormats& operator=(const GermanFormats&) = delete;

private:
    QTemporaryDir m_locales;
};
