// Questions about OM ids that the object manager and the users of refnums ask.
#pragma once
#include "platform/OutsideApi.h"
#include "types/kinds/refnums/TDOMId.h"

// A kind that libraries define: kRefUserDefined, kRefUserDefinedTag, kRefUserDefinedTagFlatten or kUserDefinedTagKind.
using LibraryRefnumKind = RefnumKind;

class TDR;

constexpr auto kUserDefinedTagKind = RefnumKind(2000);  // of tags that aren't refnums; their tag class is the name of the kind

// Refnum types that libraries define, each with a name for the kind.
constexpr bool IsRCGenUDOMIdKind(RefnumKind kind) { return kind == kRefUserDefinedTag || kind == kRefUserDefinedTagFlatten || kind == kUserDefinedTagKind; }
constexpr bool IsRCGenDAZuKind(RefnumKind kind) { return kind == kRefUserDefined || IsRCGenUDOMIdKind(kind); }
inline bool IsRCGenUDOMId(const TDROMId& id) { return IsRCGenUDOMIdKind(id.GetKind()); }
inline bool IsRCGenDAZu(const TDROMId& id) { return IsRCGenDAZuKind(id.GetKind()); }
OUTSIDE_API constexpr bool IsIVIOMIdKind(RefnumKind kind) { return kind == kRefIVI; }
OUTSIDE_API constexpr bool IsJQObjDAZuKind(RefnumKind kind) { return kind == kRefJQObj; }
OUTSIDE_API bool IsFQDAQOMId(const TDROMId& id);  // tasks of data acquisition

// Of a refnum type or a user-defined tag; null, reported, for other types, and for a tag without a class.
TDROMId DAZuFromTDR(const TDR& refnumOrTagType);
OUTSIDE_API int32_t DAZuJQObjClassCode(const TDROMId& id);  // -1, reported: no object of the application
// Whether events of that code are not those of the id's class.
bool DAZuHandlesEventsItself(const TDROMId& id, int32_t eventCode);
