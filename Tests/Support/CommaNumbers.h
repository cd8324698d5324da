/*
 * Switches the number format of the C library to German for the object's lifetime and back to "C"
 * afterwards.
 */
#pragma once

#include <clocale>
#include <QProcess>
#include <QTemporaryDir>
#include <QTest>

/// The process runs for somebody who writes "2,75".
class CommaNumbers {
public:
    CommaNumbers()
    {
        const auto name = QStringLiteral("de_DE.UTF-8");
        qputenv("LOCPATH", m_locales.path().toUtf8());
        // Builds the locale in the temporary folder, where LOCPATH makes setlocale look, so it
        // needn't be installed.
        QProcess::execute("localedef", { "-i", "de_DE", "-f", "UTF-8", m_locales.filePath(name) });
        QVERIFY(std::setlocale(LC_NUMERIC, name.toUtf8().constData()));
    }
    ~CommaNumbers()
    {
        qunsetenv("LOCPATH");
        std::setlocale(LC_NUMERIC, "C");
    }
    CommaNumbers(const CommaNumbers&) = delete;
    CommaNumbers& operator=(const CommaNumbers&) = delete;

private:
    QTemporaryDir m_locales;
};
