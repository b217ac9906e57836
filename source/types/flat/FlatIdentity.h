// What a flat refnum record says about the objects that the refnums stand for, from its fifth byte on: the kind of
// refnum, and by that a class name, a type or more. The functions take the record behind its typedefs.
#pragma once
#include "platform/OutsideApi.h"
#include "types/flat/FlatWalk.h"

// The flags of a refnum to the application's own objects.
constexpr uint16_t kFlatStrict = 0x1;         // a type follows
constexpr uint16_t kFlatExternalClass = 0x2;  // and the name of a class from outside

// What records said, by their version.
constexpr uint32_t kLastWithoutTagClass = 0x08101FFF;          // of a user-defined tag
constexpr uint32_t kLastWithoutJQObjFlags = 0x08002126;        // and without names of classes from outside
constexpr uint32_t kLastWithExchangedJQObjFlags = 0x08002142;  // their bytes, that is
constexpr uint32_t kLastWithSwappedClassKind = 0x08006116;     // the kind of a class from outside
constexpr uint32_t kLastWithFlowObject = 0x08006021;           // as the name of the class above all others
constexpr uint32_t kLastWithOldClassCode = 0x08206013;         // of one of the application's own classes
constexpr int16_t kRenumberedClass = 122, kItsOldCode = 0x4055;
constexpr bool HasTagClassName(uint32_t version) { return version > kLastWithoutTagClass; }
constexpr bool HasFlatJQObjFlags(uint32_t version) { return version > kLastWithoutJQObjFlags; }

int32_t DAZuKind(const FlatTD& refnum);       // kRefNone for other types
// refnumKind: a RefnumKind, or whatever else a record has in its place.
bool IsUserDefinedIdentity(int32_t refnumKind);  // it has two names, the second of which is the class's
bool IsContainerIdentity(int32_t refnumKind);  // it may have a type, and nothing else
OUTSIDE_API bool IsSpecialPathRefnum(const FlatTD& record);  // a user-defined refnum, in typedefs or not

// To a record's label.
void SkipIdentity(const FlatTD& refnum, FlatFields& fields, uint32_t version);

// The type inside; null without one.
FlatTD DAZuContainer(const FlatTD& refnum, uint32_t version);
// Only of kRefJQObj. For a while the flags were written with their bytes exchanged.
int32_t DAZuJQObjClass(const FlatTD& objRefnum);
uint16_t DAZuJQObjFlags(const FlatTD& objRefnum, uint32_t version);
// Where the name of a class from outside begins: a count of 32 bits, then Pascal strings, the first of which is the kind
// of class. 0 without one.
OUTSIDE_API uint32_t DAZuJQClassName(const FlatTD& refnum, uint32_t version);

// Refnums of the application's own objects, in typedefs or not. The type of a strict one; gVoidTD, reported, for others.
bool IsStrictObjRefnum(const FlatTD& record);
OUTSIDE_API FlatTD JQObjStrictType(const FlatTD& strictRefnum);  // a control's value
OUTSIDE_API FlatTD JQObjKQRefCPTM(const FlatTD& strictRefnum);   // a unit's terminals
extern const uint8_t gVoidTD[4];
