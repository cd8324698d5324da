#pragma once

class QKeyEvent;
class QLabel;
class QLineEdit;
class QListView;
class QString;

/// Whether the list below a search field gets this key. Home and End stay with the text.
bool movesThroughList(const QKeyEvent& key);

/// The arrow keys move through the list while somebody types in its search field.
void sendArrowKeys(QLineEdit& searchField, QListView& list);

/// Does the text contain each of the words, in whatever order and case?
bool containsWords(const QString& text, const QString& words);

/// The text in the middle of a list in which a search finds nothing. Hidden until then.
QLabel* makeNothingFound(QListView& list);
