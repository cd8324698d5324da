#pragma once

#include <optional>
#include <QString>

/// The brightness of a built-in display, from 0 to 1. Others can't be asked.
class Backlight {
public:
    /// `folder` describes the displays.
    explicit Backlight(QString folder = QStringLiteral("/sys/class/backlight"));

    /// Of the first display that tells it.
    std::optional<double> brightness() const;
    /// False when no display takes it.
    bool setBrightness(double brightness) const;

private:
    QStringList devices() const;
    std::optional<double> number(const QString& device, const char* name) const;

    QString m_folder;
};
