// Reads and changes the type of the value in a variant. Outside code calls these functions by name.
//
// A slot is the caller's JqVariant*; null is the empty variant, whose type is void. Types are passed and returned as the
// types of variants. Arrays have one dimension; a null handle becomes an empty array. After a change of the type, the
// variant has the type's default value and no attributes, unless a function's comment says otherwise.
//
// The functions return kArgErr if a pointer is missing, the variant is empty, or its type is of another kind. Outputs are
// empty then. A change that fails leaves the variant empty, unless a function's comment says otherwise.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/refnums/RefnumKinds.h"

// The caller's variable for a variant, which must not be empty: null gives kArgErr.
using FilledSlot = JqVariant**;

class ATime128;

struct TypedefInfo {
    LStrHandle qualifiedName;  // its parts are separated by colons
    int32_t typedefFlags;
};

struct UnitEntry {
    int16_t baseUnit;  // -9 to 8
    int16_t exponent;
};

// Properties of a numeric type, laid out like the clusters of the type catalogue.
struct FixedPointBits {
    uint8_t isSigned;
    uint32_t wordLength;
    int32_t integerWordLength;
};
struct FixedPointRange {
    double min, max, delta;
};
static_assert(sizeof(FixedPointBits) == 12 && sizeof(FixedPointRange) == 24);

extern "C" {

// -- Any type. If the type has no label or typedef, the outputs for it are unchanged.
OUTSIDE_API MgErr GVariantTDR_GetInfo(JqVariant** slot, int16_t* typeCode, LStrHandle* label, TypedefInfo* typedefInfoInOut);
OUTSIDE_API MgErr GVariantTDR_GetTypedefPath(JqVariant** slot, Path* filledPath);
OUTSIDE_API int32_t GVariantTDR_ContainsTypeDef(OrNull<JqVariant**> slot);   // also checks contained types
OUTSIDE_API MgErr GVariantTDR_DisconnectFromTypeDef(JqVariant** slot);  // also in contained types; keeps the attributes
OUTSIDE_API MgErr GVariantTDR_GetGenericity(JqVariant** slot, Bool32* isGeneric, Bool32* isSemiGeneric);
OUTSIDE_API MgErr GVariantTDR_ModifyGenericity(JqVariant** slot, Bool32 generic);
// If typedefInfo is null, the typedef is kept.
OUTSIDE_API MgErr GVariantTDR_ModifyName(FilledSlot slot, OrNull<const char*> label, OrNull<TypedefInfo*> typedefInfo);
OUTSIDE_API MgErr GVariantTDR_ModifyString(...);  // not implemented, returns kNotImplementedErr; so does ModifyTag
OUTSIDE_API MgErr GVariantTDR_ModifyTag(...);
// *size is that of strings, paths, pictures and tags; -1 means any size.
OUTSIDE_API MgErr GVariantTDR_GetStringInfo(FilledSlot textSlot, int32_t* size);
OUTSIDE_API MgErr GVariantTDR_GetTagInfo(FilledSlot tagSlot, int16_t* tagKind);  // *tagKind: as in TDTagBaseImp
OUTSIDE_API MgErr GVariantTDR_GetPolyKQInfo(FilledSlot polyKQSlot, int32_t* value);

// -- Numbers. A failed change of a fixed-point type leaves the variant unchanged.
// *representation is an item of the enumeration of MakeNumRepTD.
OUTSIDE_API MgErr GVariantTDR_GetNumericInfo(FilledSlot numberSlot, uint32_t* representation);
// `bits` is a FixedPointBits*, `range` a FixedPointRange*.
OUTSIDE_API MgErr GVariantTDR_GetNumericFxpInfo(FilledSlot numberSlot, void* bits, void* range, uint8_t* includeOverflowStatus);
OUTSIDE_API MgErr GVariantTDR_GetEnumInfo(FilledSlot numberSlot, UHandle* items);  // strings; empty for numbers that aren't enumerations
OUTSIDE_API MgErr GVariantTDR_GetUnitInfo(FilledSlot numberSlot, UHandle* units);  // one UnitEntry for each base unit
// enumItems are LStrHandles, `units` are UnitEntries. Null or an empty array removes them.
OUTSIDE_API MgErr GVariantTDR_ModifyNumeric(FilledSlot numberSlot, OrNull<UHandle*> enumItems, OrNull<UHandle*> units);
// `bits` is a FixedPointBits*.
OUTSIDE_API MgErr GVariantTDR_ModifyNumericFxpBitInfo(FilledSlot fixedPointSlot, const void* bits);
// `range` is a FixedPointRange*.
OUTSIDE_API MgErr GVariantTDR_ModifyNumericFxpRangeInfo(FilledSlot fixedPointSlot, const void* range);
OUTSIDE_API MgErr GVariantTDR_ModifyNumericFxpIncludeOverflowStatus(FilledSlot fixedPointSlot, const uint8_t* includeOverflowStatus);

// -- Arrays, clusters and measurement data. Lists of types are arrays of variants, in which null is the void type.
// dimSizes receives an array of int32_t; -1 means any size.
OUTSIDE_API MgErr GVariantTDR_GetArrayInfo(FilledSlot arraySlot, JqVariant** elementType, UHandle* dimSizes);
OUTSIDE_API MgErr GVariantTDR_GetColumnVectorInfo(FilledSlot arraySlot, uint8_t* isColumnVector);
// The element type can't be an array. dimSizes has one or more int32_t; null keeps the dimensions.
OUTSIDE_API MgErr GVariantTDR_ModifyArray(FilledSlot arraySlot, FilledSlot elementType, OrNull<UHandle*> dimSizes);
// Returns kArgErr if the array has more than one dimension.
OUTSIDE_API MgErr GVariantTDR_ModifyColumnVector(FilledSlot arraySlot, Bool32 isColumnVector);
OUTSIDE_API MgErr GVariantTDR_GetClusterInfo(FilledSlot clusterSlot, UHandle* elements);  // elements: JqVariant*
OUTSIDE_API MgErr GVariantTDR_ModifyCluster(FilledSlot clusterSlot, OrNull<UHandle*> elements);  // elements: JqVariant*
// waveType receives the cluster of the measurement's data.
OUTSIDE_API MgErr GVariantTDR_GetMDTInfo(FilledSlot measureDataSlot, int16_t* flavor, JqVariant** waveType);

// -- Refnums. The contained type is that of a queue's elements, a file's records, a control's value or a unit's terminals.
OUTSIDE_API MgErr GVariantTDR_GetRefnumInfo(FilledSlot refnumSlot, RefnumKind* kind, int32_t* classId, JqVariant** containedType,
                                            LStrHandle* name);
// Replaces whatever the variant held by a refnum type. A contained type that refnums of this class can't have is ignored.
// refnumKind is a RefnumKind for which programs can make types: data logs, queues, notifiers, user events, data values,
// occurrences, menus, feedlinks, network connections, the engine's objects, and the sessions and tags that libraries define.
// Other kinds return kArgErr.
OUTSIDE_API MgErr GVariantTDR_ModifyRefnum(FilledSlot slot, int32_t refnumKind, int32_t classIdOrNone, OrNull<JqVariant**> containedTypeSlot);
OUTSIDE_API MgErr GVariantTDR_ModifyRefnumContainedType(FilledSlot containerRefnumSlot, OrNull<JqVariant**> containedTypeSlot);

// -- Refnums of sessions, and tags. User data are copied in and out. A null name removes the name. A failed change leaves
// the variant unchanged. Changed refnums keep their value.
OUTSIDE_API MgErr GVariantTDR_GetUserDefinedRefnumInfo(FilledSlot sessionRefnumSlot, LStrHandle* className, LStrHandle* kindName,
                                                       JqVariant** userData);
OUTSIDE_API MgErr GVariantTDR_ModifyUserDefinedRefnum(FilledSlot sessionRefnumSlot, OrNull<const char*> className, OrNull<const char*> kindName,
                                                      JqVariant** userDataSlot);
OUTSIDE_API MgErr GVariantTDR_GetUserDefinedTagInfo(FilledSlot tagSlot, LStrHandle* tagClass, JqVariant** tagData);
OUTSIDE_API MgErr GVariantTDR_ModifyUserDefinedTag(FilledSlot tagSlot, OrNull<const char*> tagClass, JqVariant** tagDataSlot);
OUTSIDE_API MgErr GVariantTDR_GetUserDefinedTagRefnumInfo(FilledSlot tagRefnumSlot, LStrHandle* className, LStrHandle* kindName,
                                                          JqVariant** tagData);
OUTSIDE_API MgErr GVariantTDR_ModifyUserDefinedTagRefnum(FilledSlot tagRefnumSlot, OrNull<const char*> className, OrNull<const char*> kindName,
                                                         JqVariant** tagDataSlot);

// -- Connector panes of units. The flags and the type of a terminal have the same index in both arrays. Each terminal also
// has a list of the terminals that depend on it.
// terminalFlags receives an array of uint32_t, terminalTypes of JqVariant*, and thrallLists of ThrallList.
OUTSIDE_API MgErr GVariantTDR_GetKQInfo(FilledSlot paneSlot, int16_t* patternId, uint16_t* patternVariant, ATime128* timeStamp,
                                        UHandle* terminalFlags, UHandle* terminalTypes, uint8_t* flag100, uint8_t* flag200,
                                        uint8_t* flag400, uint8_t* flag800, UHandle* thrallLists);
// Replaces the variant's type completely. patternId is the connector pane's pattern, from 4800. Only the lower three bits of
// patternVariant are used. terminalFlags (uint32_t) and terminalTypes (JqVariant*) must have the same length; otherwise the
// variant is unchanged.
OUTSIDE_API MgErr GVariantTDR_ModifyKQ(FilledSlot slot, int32_t patternId, int32_t patternVariant, const ATime128* timeStamp,
                                       UHandle* terminalFlags, UHandle* terminalTypes, Bool32 flag100, Bool32 flag200, uint8_t flag400,
                                       uint8_t flag800);

// -- Classes. *className is the last of the name's parts. After an error both outputs are null.
OUTSIDE_API MgErr GVariantTDR_GetJQClassInfo(FilledSlot classSlot, LStrHandle* className, UHandle* nameParts);  // nameParts: LStrHandle
// Compares two classes that libraries define for refnums.
OUTSIDE_API MgErr GVariantTDR_GetUserDefinedClassRelationship(OrNull<const char*> className1, OrNull<const char*> kindName1, OrNull<const char*> className2,
                                                              OrNull<const char*> kindName2, Bool32* isSameClass, Bool32* secondIsAncestor,
                                                              Bool32* firstIsAncestor);

// -- Values. Sets integers, enumerations, Booleans and fixed-point numbers to random values, also inside clusters and
// one-dimensional arrays. Fixed-point numbers lie from `lower` up to, but not including, `upper`, if these hold fixed-point
// numbers in the type's range.
OUTSIDE_API MgErr GVariantTDR_GetRandomNumberForType(FilledSlot slot, OrNull<JqVariant**> lowerSlot, OrNull<JqVariant**> upperSlot);

}  // extern "C"

struct ThrallList {
    UHandle terminals;  // an array of uint16_t; null if there are none
};

// Stores a random value for a datum of the type. Returns kArgErr if `value` is null.
MgErr GetRandomValueForNumeric(const TDR& type, unsigned long long* value, OrNull<JqVariant**> lowerSlot, OrNull<JqVariant**> upperSlot);
