#pragma once

#include "Features/MenuEditor/ViewModels/MenuDisplayType.h"

class QMimeData;

/// What the rows of the editor carry while they are dragged: one line each.
namespace DragPayload {

QString ofGroup(MenuGroup group);
QString ofTemplate(qint64 templateId);
/// The two menus write differently, so that neither takes rows of the other.
QString ofItem(qint64 itemId, MenuDisplayType menu);

/// Null for no lines.
QMimeData* mimeData(const QStringList& lines);
/// None when something else is dragged.
QStringList lines(const QMimeData& data);

// Nothing when the line stands for something else.
std::optional<MenuGroup> group(const QString& line);
std::optional<qint64> templateId(const QString& line);
std::optional<qint64> itemId(const QString& line, MenuDisplayType menu);

}
