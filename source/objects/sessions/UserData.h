// Refnum types may have user data that only their library understands. The library compares and widens the data,
// and can store a type in them. For types without such procedures UserData.cpp gives the answers.
#pragma once
#include "types/kinds/refnums/TDOMId.h"

class JQContext;
class JqVariant;

// Results of a comparison, as the library returns them.
enum UserDataDifference : int32_t { kUserDataDiffer = 1, kUserDataConvert = 2, kUserDataNarrower = 4, kUserDataDifferences = 7 };

MgErr GMCompareUserData(const TDROMId& id, OrNull<const JqVariant*> first, OrNull<const JqVariant*> second, const JQContext* context, int32_t* result);
MgErr GMWidenUserData(const TDROMId& id, const JqVariant* first, const JqVariant* second, const JQContext* context, JqVariant* wider,
                      int32_t* result);
MgErr GMGetUserDataError(const TDROMId& id, const JqVariant* first, const JqVariant* second, const JQContext* context, LStrHandle* text);
MgErr GMHasEmbeddedDataType(const TDROMId& id, const JqVariant* data, const JQContext* context, int32_t* result);
MgErr GMGetEmbeddedDataType(const TDROMId& id, const JqVariant* data, const JQContext* context, JqVariant** type);  // the caller owns *type
MgErr GMSetEmbeddedDataType(const TDROMId& id, JqVariant** dataInOut, const JQContext* context, const JqVariant* type);

// Make the type system call the functions of this header from now on.
void SetUserDataCallbacks();
void SetEmbeddedDataTypeCallbacks();
