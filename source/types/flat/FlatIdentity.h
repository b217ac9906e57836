// The part of a flat refnum record that identifies the refnum's objects. It starts at the fifth byte with the kind of
// refnum, followed by a class name, a type or other parts, depending on the kind. The functions expect the record
// without the typedefs around it.
#pragma once
#include "platform/OutsideApi.h"
#include "types/flat/FlatWalk.h"

// The flags of a refnum to one of the application's own objects.
constexpr uint16_t kFlatStrict = 0x1;         // a type follows
constexpr uint16_t kFlatExternalClass = 0x2;  // the name of an external class follows

// Changes of the record format, each with the last version before the change.
constexpr uint32_t kLastWithoutTagClass = 0x08101FFF;          // a user-defined tag had no class name
constexpr uint32_t kLastWithoutJQObjFlags = 0x08002126;        // refnums of application objects had no flags and no names of external classes
constexpr uint32_t kLastWithExchangedJQObjFlags = 0x08002142;  // the two bytes of these flags were exchanged
constexpr uint32_t kLastWithSwappedClassKind = 0x08006116;     // the kind of an external class had its bytes reversed
constexpr uint32_t kLastWithFlowObject = 0x08006021;           // the name of the base class of all classes was "Flow Object"
constexpr uint32_t kLastWithOldClassCode = 0x08206013;         // the class kRenumberedClass had the code kItsOldCode
constexpr int16_t kRenumberedClass = 122, kItsOldCode = 0x4055;
constexpr bool HasTagClassName(uint32_t version) { return version > kLastWithoutTagClass; }
constexpr bool HasFlatJQObjFlags(uint32_t version) { return version > kLastWithoutJQObjFlags; }

int32_t DAZuKind(const FlatTD& refnum);       // kRefNone if the record is not a refnum
// Both accept a RefnumKind, or any other number that a record has instead.
bool IsUserDefinedIdentity(int32_t refnumKind);  // whether its refnums have two names, that of the kind and that of the class
bool IsContainerIdentity(int32_t refnumKind);  // whether its refnums can contain a type, and nothing else
// Returns whether the record is a user-defined refnum, with or without typedefs around it.
CPP_API bool IsSpecialPathRefnum(const FlatTD& record);

// Moves `fields` to the label of the record.
void SkipIdentity(const FlatTD& refnum, FlatFields& fields, uint32_t version);

// Returns the type inside the refnum, or null if there is none.
FlatTD DAZuContainer(const FlatTD& refnum, uint32_t version);
// Call these only for kRefJQObj. They also handle versions that wrote the two bytes of the flags in the wrong order.
int32_t DAZuJQObjClass(const FlatTD& objRefnum);
uint16_t DAZuJQObjFlags(const FlatTD& objRefnum, uint32_t version);
// Returns the offset of an external class's name, or 0 if there is none. The name is a 32-bit count followed by
// Pascal strings, the first of which is the kind of class.
CPP_API uint32_t DAZuJQClassName(const FlatTD& refnum, uint32_t version);

// For refnums of the application's own objects, with or without typedefs around them. JQObjStrictType and
// JQObjKQRefCPTM return the type that a strict refnum contains. For other refnums they return gVoidTD and report it.
bool IsStrictObjRefnum(const FlatTD& record);
CPP_API FlatTD JQObjStrictType(const FlatTD& strictRefnum);  // the type of a control's value
CPP_API FlatTD JQObjKQRefCPTM(const FlatTD& strictRefnum);   // the type of a unit's terminals
extern const uint8_t gVoidTD[4];
