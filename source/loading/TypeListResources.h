// The list of types in a program unit's file. Everything else in the file refers to a type by its position in this
// list. Main thread.
#pragma once
#include "core/Types.h"
#include "platform/OutsideApi.h"

class LinkIdentity;
class LoadInstrumentSource;
class TMTypeList;
struct JQDataOptions;

constexpr QuadChar kSrcTypesResource = MakeQuadChar("VCTP");
constexpr QuadChar kObjTypesResource = MakeQuadChar("VCTO");

// Appends the types in a file's resource to `types`, which doesn't change after an error. `options` has the file's
// version; files of old versions may lack the list. The loader's own code for an error is 1.
[[nodiscard]] MgErr ReadTypeListResource(int32_t resFile, QuadChar resType, int32_t resId, const JQDataOptions& options, TMTypeList* types);

// Reads a unit's own types. Reads nothing if the list has entries already, or if libraryTypes has any: these are the
// types of the loaded packed library around the unit, and replace the unit's own.
[[nodiscard]] MgErr ReadConsolidatedSrcTypes(int32_t resFile, int32_t resId, const JQDataOptions& options, OrNull<const TMTypeList*> libraryTypes,
                                             TMTypeList* typesInOut);
CPP_API [[nodiscard]] MgErr ReadConsolidatedObjTypes(int32_t resFile, int32_t resId, const JQDataOptions& options, TMTypeList* types);

// Reads the types of a unit that isn't loaded, from the unit's file or from that of its packed library.
[[nodiscard]] MgErr ReadSrcTypesOfFile(const LinkIdentity& unit, LoadInstrumentSource* source, uint32_t version, TMTypeList* types);
