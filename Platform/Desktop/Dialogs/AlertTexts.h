#pragma once

class QLayout;
class QString;
struct Alert;

/// The message of an alert and its detail, which people can select. They are as wide as they need,
/// but at least as this. A long detail scrolls.
QLayout* makeAlertTexts(const Alert& alert, int leastWidth);

/// The same to be read aloud.
QString spokenText(const Alert& alert);
