// What outside code asks about the type that a variant holds, and how it changes it. It calls these by name.
//
// A slot is a JqVariant* of the caller, where null is the empty variant, whose type is void. Types go in and out as the
// types of variants. Arrays have one dimension; a null handle becomes an empty array. A changed type leaves the variant
// with its default value and without attributes, unless a line here says otherwise.
//
// kArgErr: a pointer is missing, the variant is empty, or its type is of another kind. Outputs are empty then. After a
// failed change so is the variant, unless a line here says otherwise.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/refnums/RefnumKinds.h"

// A variable of the caller that holds a variant: null is the empty one, and gets kArgErr.
using FilledSlot = JqVariant**;
using HeldPath = Path*;  // of a path that is there

class ATime128;

struct TypedefInfo {
    LStrHandle qualifiedName;  // its parts have colons between them
    int32_t typedefFlags;
};

struct UnitEntry {
    int16_t baseUnit;  // -9 to 8
    int16_t exponent;
};

// A type's numbers, as the clusters of the type catalogue have them.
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

// -- Any type. Outputs stay as they are where the type has no label or typedef.
OUTSIDE_API MgErr GVariantTDR_GetInfo(JqVariant** slot, int16_t* typeCode, LStrHandle* label, TypedefInfo* typedefInfoInOut);
OUTSIDE_API MgErr GVariantTDR_GetTypedefPath(JqVariant** slot, HeldPath path);  // into a path that is there
OUTSIDE_API int32_t GVariantTDR_ContainsTypeDef(OrNull<JqVariant**> slot);   // also inside
OUTSIDE_API MgErr GVariantTDR_DisconnectFromTypeDef(JqVariant** slot);  // also inside; keeps the attributes
OUTSIDE_API MgErr GVariantTDR_GetGenericity(JqVariant** slot, Bool32* isGeneric, Bool32* isSemiGeneric);
OUTSIDE_API MgErr GVariantTDR_ModifyGenericity(JqVariant** slot, Bool32 generic);
OUTSIDE_API MgErr GVariantTDR_ModifyName(FilledSlot slot, OrNull<const char*> label, OrNull<TypedefInfo*> typedefInfo);  // null: keeps the typedef
OUTSIDE_API MgErr GVariantTDR_ModifyString(...);  // kNotImplementedErr, as the next one
OUTSIDE_API MgErr GVariantTDR_ModifyTag(...);
OUTSIDE_API MgErr GVariantTDR_GetStringInfo(FilledSlot textSlot, int32_t* size);  // of strings, paths, pictures and tags; -1: any
OUTSIDE_API MgErr GVariantTDR_GetTagInfo(FilledSlot tagSlot, int16_t* tagKind);  // a TagTypeNumber
OUTSIDE_API MgErr GVariantTDR_GetPolyKQInfo(FilledSlot polyKQSlot, int32_t* value);

// -- Numbers. Changes of fixed-point types that fail leave the variant as it was.
OUTSIDE_API MgErr GVariantTDR_GetNumericInfo(FilledSlot numberSlot, uint32_t* representation);  // the item of MakeNumRepTD's enum
// bits: a FixedPointBits.
// range: a FixedPointRange.
OUTSIDE_API MgErr GVariantTDR_GetNumericFxpInfo(FilledSlot numberSlot, void* bits, void* range, uint8_t* includeOverflowStatus);
OUTSIDE_API MgErr GVariantTDR_GetEnumInfo(FilledSlot numberSlot, UHandle* items);  // strings; none for other numbers
OUTSIDE_API MgErr GVariantTDR_GetUnitInfo(FilledSlot numberSlot, UHandle* units);  // UnitEntry, by base unit
OUTSIDE_API MgErr GVariantTDR_ModifyNumeric(FilledSlot numberSlot, OrNull<UHandle*> enumItems, OrNull<UHandle*> units);  // LStrHandle and UnitEntry; null or empty: removes them
// bits: a FixedPointBits.
OUTSIDE_API MgErr GVariantTDR_ModifyNumericFxpBitInfo(FilledSlot fixedPointSlot, const void* bits);
// range: a FixedPointRange.
OUTSIDE_API MgErr GVariantTDR_ModifyNumericFxpRangeInfo(FilledSlot fixedPointSlot, const void* range);
OUTSIDE_API MgErr GVariantTDR_ModifyNumericFxpIncludeOverflowStatus(FilledSlot fixedPointSlot, const uint8_t* includeOverflowStatus);

// -- Arrays, clusters and measurement data. Lists of types are arrays of variants; null in them is the void type.
OUTSIDE_API MgErr GVariantTDR_GetArrayInfo(FilledSlot arraySlot, JqVariant** elementType, UHandle* dimSizes);  // int32_t; -1: any size
OUTSIDE_API MgErr GVariantTDR_GetColumnVectorInfo(FilledSlot arraySlot, uint8_t* isColumnVector);
OUTSIDE_API MgErr GVariantTDR_ModifyArray(FilledSlot arraySlot, FilledSlot elementType, OrNull<UHandle*> dimSizes);  // no arrays of arrays. dimSizes: one int32_t or more; null: keeps the dimensions
OUTSIDE_API MgErr GVariantTDR_ModifyColumnVector(FilledSlot arraySlot, Bool32 isColumnVector);  // kArgErr: more than one dimension
OUTSIDE_API MgErr GVariantTDR_GetClusterInfo(FilledSlot clusterSlot, UHandle* elements);  // elements: JqVariant*
OUTSIDE_API MgErr GVariantTDR_ModifyCluster(FilledSlot clusterSlot, OrNull<UHandle*> elements);  // elements: JqVariant*
OUTSIDE_API MgErr GVariantTDR_GetMDTInfo(FilledSlot measureDataSlot, int16_t* flavor, JqVariant** waveType);  // the type is the cluster of its data

// -- Refnums. The contained type is that of a queue's elements, a file's records, a control's value or a unit's terminals.
OUTSIDE_API MgErr GVariantTDR_GetRefnumInfo(FilledSlot refnumSlot, RefnumKind* kind, int32_t* classId, JqVariant** containedType,
                                            LStrHandle* name);
// Whatever the variant held. A type that refnums of this class can't contain is left out. kArgErr: a kind without new types.
// refnumKind: a RefnumKind of which programs can make types: of data logs, queues, notifiers, user events, data values, occurrences, menus, feedlinks, network connections, the engine's objects, and of sessions and tags that libraries define. Others get kArgErr.
OUTSIDE_API MgErr GVariantTDR_ModifyRefnum(FilledSlot slot, int32_t refnumKind, int32_t classIdOrNone, OrNull<JqVariant**> containedTypeSlot);
OUTSIDE_API MgErr GVariantTDR_ModifyRefnumContainedType(FilledSlot containerRefnumSlot, OrNull<JqVariant**> containedTypeSlot);

// -- Refnums of sessions, and tags. User data are copied in and out. A null name takes the name away. A change that fails leaves
// the variant as it was, and refnums keep their value.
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

// -- Connector panes of units. A terminal has its flags and its type at the same place of both arrays, and a list of the
// terminals that follow it.
OUTSIDE_API MgErr GVariantTDR_GetKQInfo(FilledSlot paneSlot, int16_t* patternId, uint16_t* patternVariant, ATime128* timeStamp,
                                        UHandle* terminalFlags, UHandle* terminalTypes, uint8_t* flag100, uint8_t* flag200,
                                        uint8_t* flag400, uint8_t* flag800, UHandle* thrallLists);  // of uint32_t, JqVariant* and ThrallList
// Of the variant's former type nothing is left. Arrays of different lengths leave the variant as it was.
// patternId: the connector pane's pattern, from 4800.
OUTSIDE_API MgErr GVariantTDR_ModifyKQ(FilledSlot slot, int32_t patternId, int32_t patternVariant, const ATime128* timeStamp,
                                       UHandle* terminalFlags, UHandle* terminalTypes, Bool32 flag100, Bool32 flag200, uint8_t flag400,
                                       uint8_t flag800);  // of patternVariant the lower three bits; as many uint32_t as JqVariant*

// -- Classes. The name is the last of its parts; after an error both are null.
OUTSIDE_API MgErr GVariantTDR_GetJQClassInfo(FilledSlot classSlot, LStrHandle* className, UHandle* nameParts);  // nameParts: LStrHandle
// Of classes that libraries define for refnums.
OUTSIDE_API MgErr GVariantTDR_GetUserDefinedClassRelationship(OrNull<const char*> className1, OrNull<const char*> kindName1, OrNull<const char*> className2,
                                                              OrNull<const char*> kindName2, Bool32* isSameClass, Bool32* secondIsAncestor,
                                                              Bool32* firstIsAncestor);

// -- Values. Integers, enums, booleans and fixed-point numbers, also in clusters and arrays of one dimension, get random values; the
// last ones from lower up to, but not including, upper, if these hold fixed-point numbers of the type's range.
OUTSIDE_API MgErr GVariantTDR_GetRandomNumberForType(FilledSlot slot, OrNull<JqVariant**> lowerSlot, OrNull<JqVariant**> upperSlot);

}  // extern "C"

struct ThrallList {
    UHandle terminals;  // uint16_t; null: none
};

// The word of a random datum. kArgErr: no place for it.
MgErr GetRandomValueForNumeric(const TDR& type, unsigned long long* value, OrNull<JqVariant**> lowerSlot, OrNull<JqVariant**> upperSlot);
