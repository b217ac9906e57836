// Questions about OM ids, for the object manager and users of refnums.
#pragma once
#include "platform/OutsideApi.h"
#include "types/kinds/refnums/TDOMId.h"

// Kind of refnum that libraries define: kRefUserDefined, kRefUserDefinedTag, kRefUserDefinedTagFlatten or
// kUserDefinedTagKind.
using LibraryRefnumKind = RefnumKind;

class TDR;

constexpr auto kUserDefinedTagKind = RefnumKind(2000);  // Kind of tags that aren't refnums. The name of the kind is their tag class.

// True for refnum types that libraries define. IsRCGenUDOMIdKind: only for those that have a name for the kind.
constexpr bool IsRCGenUDOMIdKind(RefnumKind kind) { return kind == kRefUserDefinedTag || kind == kRefUserDefinedTagFlatten || kind == kUserDefinedTagKind; }
constexpr bool IsRCGenDAZuKind(RefnumKind kind) { return kind == kRefUserDefined || IsRCGenUDOMIdKind(kind); }
inline bool IsRCGenUDOMId(const TDROMId& id) { return IsRCGenUDOMIdKind(id.GetKind()); }
inline bool IsRCGenDAZu(const TDROMId& id) { return IsRCGenDAZuKind(id.GetKind()); }
CPP_API constexpr bool IsIVIOMIdKind(RefnumKind kind) { return kind == kRefIVI; }
CPP_API constexpr bool IsJQObjDAZuKind(RefnumKind kind) { return kind == kRefJQObj; }
CPP_API bool IsFQDAQOMId(const TDROMId& id);  // for data acquisition tasks

// Returns the id of a refnum type or a user-defined tag. For other types, and for a tag without a class, returns
// null and reports it.
TDROMId DAZuFromTDR(const TDR& refnumOrTagType);
CPP_API int32_t DAZuJQObjClassCode(const TDROMId& id);  // returns -1, and reports it, if the id isn't an object of the application
// True if events with this code aren't handled by the id's class but elsewhere.
bool DAZuHandlesEventsItself(const TDROMId& id, int32_t eventCode);
