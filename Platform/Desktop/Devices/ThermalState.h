#pragma once

#include <QString>

/// How much the heat slows the machine down.
enum class ThermalState { Unknown, Nominal, Fair, Serious, Critical };

/// `zones` describes the places where the heat is measured.
ThermalState thermalState(const QString& zones = QStringLiteral("/sys/class/thermal"));
