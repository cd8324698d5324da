#pragma once

#include <optional>
#include <QString>

struct Alert;

/// The output of a script, below an alert's text, if there is something to see. Of a long one the
/// beginning is shown, or the end after a failure, and the notice says so.
void attachOutputView(Alert& alert, const QString& output, const QString& notice);

/// More characters than the view shows.
bool isOutputCut(const QString& output);

/// Writes the whole output to a text file and answers its path.
std::optional<QString> writeFullOutput(const QString& output);
