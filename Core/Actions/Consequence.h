#pragma once

#include <QStringList>

class MenuItem;

// What an action is going to do, for the questions before it.

bool isPermanentDeletion(const MenuItem& item);
/// Would it keep an application, or the whole desktop, busy for minutes? Often all files were still
/// selected by mistake.
bool opensVeryMany(const MenuItem& item, qsizetype count);
/// The sentence for this number of selected items. Empty when there is nothing to tell.
QString consequence(const MenuItem& item, qsizetype count);
/// So many texts and names are listed in a message.
constexpr qsizetype mostLines = 5;
/// The first of these texts, one on each line, and how many there are.
QString firstLines(const QStringList& texts);
/// The names of the first items, one on each line, and the folder they lie in. When they come from
/// several, each name has its own before it.
QString whichItems(const QStringList& items);
