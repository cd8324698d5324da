#pragma once

#include "Platform/Base/Values/Value.h"

#include <functional>

/// The text of any value that a plugin passes: a text stays, 2.5 is "2.5", true is "1" and false
/// "0", nil is "<null>", and a table is one line of JSON.
QString textForm(const Value& value);

/// The same, but booleans are the words "true" and "false".
QString textFormInWords(const Value& value);

/// A table of texts.
Value textTable(const QMap<QString, QString>& texts);

/// The same value with everything converted in it that is no table.
Value withLeaves(const Value& value, const std::function<Value(const Value& leaf)>& convert);

/// The same table with the text of each key in its place, as JSON and property lists want it.
/// Throws when two keys have one text, such as 1 and "1": one of their values would be lost.
Value withTextKeys(const Value& value);
