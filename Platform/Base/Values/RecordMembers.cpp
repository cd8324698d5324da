/*
 * Builds the error for a bad record member and keeps the member's path beside the message.
 */
#include "Platform/Base/Values/RecordMembers.h"

#include "Platform/Base/Localized.h"

RecordMemberError::RecordMemberError(const QString& member)
    : AppError("RecordMemberError", 1, localized("「%@」缺失或类型不正确。", member))
    , member(member)
{
}
