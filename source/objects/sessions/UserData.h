// Refnum types may carry user data that mean something to their library only: it compares them, widens them and keeps a type
// in them. Answers of types without such procedures are in UserData.cpp.
#pragma once
#include "types/kinds/refnums/TDOMId.h"

class JQContext;
class JqVariant;

// Results of a comparison, as the library gives them.
enum UserDataDifference : int32_t { kUserDataDiffer = 1, kUserDataConvert = 2, kUserDataNarrower = 4, kUserDataDifferences = 7 };

MgErr GMCompareUserData(const TDROMId& id, OrNull<const JqVariant*> first, OrNull<const JqVariant*> second, const JQContext* context, int32_t* result);
MgErr GMWidenUserData(const TDROMId& id, const JqVariant* first, const JqVariant* second, const JQContext* context, JqVariant* wider,
                      int32_t* result);
MgErr GMGetUserDataError(const TDROMId& id, const JqVariant* first, const JqVariant* second, const JQContext* context, LStrHandle* text);
MgErr GMHasEmbeddedDataType(const TDROMId& id, const JqVariant* data, const JQContext* context, int32_t* result);
MgErr GMGetEmbeddedDataType(const TDROMId& id, const JqVariant* data, const JQContext* context, JqVariant** type);  // the caller's
MgErr GMSetEmbeddedDataType(const TDROMId& id, JqVariant** dataInOut, const JQContext* context, const JqVariant* type);

// Types ask these functions from then on.
void SetUserDataCallbacks();
void SetEmbeddedDataTypeCallbacks();
