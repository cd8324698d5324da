#pragma once

class QLabel;
class QLineEdit;
class QListView;

/// The arrow keys move through the list while somebody types in its search field.
void sendArrowKeys(QLineEdit& searchField, QListView& list);

/// The text in the middle of a list in which a search finds nothing. Hidden until then.
QLabel* makeNothingFound(QListView& list);
