// What compiled code calls to use the objects behind its refnums: numbered routines, whose arguments never change.
//
// The refnum lies in the caller's data, and types are indices of its type map. Each answers the code of the error or warning,
// and sets *isError to 1 for an error alone. kBadObjRefErr: not open. An object that opens or connects later gives an occurrence, for
// which the caller waits, at most *timeout ms, before it calls again.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "variables/objects/IObject.h"

class ATime128;
struct DSHeader;

// Each may be 0: the right is wanted if the object grants it, 2: not wanted, or else required.
struct VariableAccessOptions {
    uint8_t read, write;
};

enum VariableOpenFlavor : int32_t {
    kOpenVariable = 23779,
    kOpenVariableLocked = 23796,         // nobody else opens an object meanwhile
    kOpenVariableBuffered = 23790,       // for these two the client keeps so many values
    kOpenVariableBufferedAsync = 23791,  // counts as open at once
};
enum VariableAccessId : int32_t {
    kReadVariable = 23781, kScannedReadVariable = 23784, kDirectReadVariable = 23785,
    kWriteVariable = 23782, kScannedWriteVariable = 23787, kDirectWriteVariable = 23788,
};

// Below 0, typeIndex means the type that the refnum's own type names. Without options it names the rights, too.
MgErr SharedVariableDynamicOpenCallback(VariableOpenFlavor flavor, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndexOrNone,
                                        int32_t refnumTypeIndex, OrNull<const VariableAccessOptions*> options, uint32_t bufferCount,
                                        uint32_t* occurrence, int32_t* timeoutMs, Bool32* isErrorInOut);
// After the wait, with the rights that the open had. This one always sets *isError. -1950678961: not open
MgErr SharedVariableDynamicFinishSyncOpenCallback(const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndexOrNone, int32_t refnumTypeIndex,
                                                  fq::variable::dynamic::AccessRights access, Bool32* isError);

MgErr SharedVariableDynamicReadCallback(Bool32 explicitOnly, VariableAccessId readId, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                        Bool32 skipTypeCheck, TrueIfOne readTimestamps, void* data, OrNull<ATime128*> time,
                                        OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs, Bool32* isErrorInOut);
MgErr SharedVariableDynamicWriteCallback(Bool32 explicitOnly, VariableAccessId writeId, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                         Bool32 skipTypeCheck, const void* data, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
                                         Bool32* isErrorInOut);

// *timedOut: nothing was there yet, or no room. *mustWait: the object isn't open yet. *occurrence is one for either.
MgErr SharedVariableDynamicReadWithTimeoutCallback(Bool32 explicitOnly, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                                   Bool32 skipTypeCheck, TrueIfOne readTimestamps, void* data, OrNull<ATime128*> time,
                                                   uint8_t* timedOut, uint8_t* mustWait, uint32_t* occurrence, Bool32* isErrorInOut);
MgErr SharedVariableDynamicWriteWithTimeoutCallback(Bool32 explicitOnly, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                                    Bool32 skipTypeCheck, const void* data, uint8_t* timedOut, uint8_t* mustWait,
                                                    uint32_t* occurrence, Bool32* isErrorInOut);
