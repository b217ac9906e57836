// The types of a program unit: its file has them once, in one list, and everything else in the file names a type by
// its place there. Called on the main loop's thread.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

class LinkIdentity;
class LoadInstrumentSource;
class TMTypeList;
struct JQDataOptions;

constexpr QuadChar kSrcTypesResource = MakeQuadChar("VCTP");
constexpr QuadChar kObjTypesResource = MakeQuadChar("VCTO");

// Appends the list in that resource of a file to types, which stays as it is after an error. The version is the file's; in
// old ones the list may be missing. The loader's own code for an error is 1.
[[nodiscard]] MgErr ReadTypeListResource(int32_t resFile, QuadChar resType, int32_t resId, const JQDataOptions& options, TMTypeList* types);

// A unit's own types. Nothing is read for a list that has entries already, nor when the loaded packed library that holds
// the unit, if any, has types: libraryTypes, which count instead.
[[nodiscard]] MgErr ReadConsolidatedSrcTypes(int32_t resFile, int32_t resId, const JQDataOptions& options, OrNull<const TMTypeList*> libraryTypes,
                                             TMTypeList* typesInOut);
OUTSIDE_API [[nodiscard]] MgErr ReadConsolidatedObjTypes(int32_t resFile, int32_t resId, const JQDataOptions& options, TMTypeList* types);

// Those of a unit that isn't loaded. The members of a packed library may have them in its file.
[[nodiscard]] MgErr ReadSrcTypesOfFile(const LinkIdentity& unit, LoadInstrumentSource* source, uint32_t version, TMTypeList* types);
