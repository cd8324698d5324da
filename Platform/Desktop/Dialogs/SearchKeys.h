#pragma once

class QLineEdit;
class QListView;

/// The arrow keys move through the list while somebody types in its search field.
void sendArrowKeys(QLineEdit& searchField, QListView& list);
