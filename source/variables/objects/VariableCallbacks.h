// Numbered routines with which compiled code uses the objects behind its refnums. Their arguments
// can never change.
//
// refnum points into the caller's data, and types are indexes into the caller's type map. Each
// routine returns the code of the error or warning, and sets *isError to 1 only for an error.
// kBadObjRefErr means that the object isn't open. If an object takes time to open or connect,
// *occurrence isn't 0: the caller waits for that occurrence, at most *timeoutMs, and then calls
// again.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include "variables/objects/IObject.h"

class ATime128;
struct DSHeader;

// For each right: 0 requests it if the object grants it, 1 requires it, and 2 doesn't request it.
struct VariableAccessOptions {
    uint8_t read, write;
};

enum VariableOpenFlavor : int32_t {
    kOpenVariable = 23779,
    kOpenVariableLocked = 23796,         // no other thread can open an object at the same time
    kOpenVariableBuffered = 23790,       // the client buffers bufferCount values
    kOpenVariableBufferedAsync = 23791,  // like kOpenVariableBuffered, but the object counts as open at once
};
enum VariableAccessId : int32_t {
    kReadVariable = 23781, kScannedReadVariable = 23784, kDirectReadVariable = 23785,
    kWriteVariable = 23782, kScannedWriteVariable = 23787, kDirectWriteVariable = 23788,
};

// If typeIndexOrNone is negative, the data type is the one in the refnum's type. Without options
// the rights come from the refnum's type, too.
MgErr SharedVariableDynamicOpenCallback(VariableOpenFlavor flavor, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndexOrNone,
                                        int32_t refnumTypeIndex, OrNull<const VariableAccessOptions*> options, uint32_t bufferCount,
                                        uint32_t* occurrence, int32_t* timeoutMs, Bool32* isErrorInOut);
// Call after the wait, with the rights that were passed when opening. It sets *isError in any case.
// It returns -1950678961 if the object isn't open.
MgErr SharedVariableDynamicFinishSyncOpenCallback(const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndexOrNone, int32_t refnumTypeIndex,
                                                  fq::variable::dynamic::AccessRights access, Bool32* isError);

MgErr SharedVariableDynamicReadCallback(Bool32 explicitOnly, VariableAccessId readId, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                        Bool32 skipTypeCheck, TrueIfOne readTimestamps, void* data, OrNull<ATime128*> time,
                                        OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs, Bool32* isErrorInOut);
MgErr SharedVariableDynamicWriteCallback(Bool32 explicitOnly, VariableAccessId writeId, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                         Bool32 skipTypeCheck, const void* data, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
                                         Bool32* isErrorInOut);

// *timedOut says that there was no value yet, or no room. *mustWait says that the object isn't open
// yet. In both cases wait for *occurrence.
MgErr SharedVariableDynamicReadWithTimeoutCallback(Bool32 explicitOnly, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                                   Bool32 skipTypeCheck, TrueIfOne readTimestamps, void* data, OrNull<ATime128*> time,
                                                   uint8_t* timedOut, uint8_t* mustWait, uint32_t* occurrence, Bool32* isErrorInOut);
MgErr SharedVariableDynamicWriteWithTimeoutCallback(Bool32 explicitOnly, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                                    Bool32 skipTypeCheck, const void* data, uint8_t* timedOut, uint8_t* mustWait,
                                                    uint32_t* occurrence, Bool32* isErrorInOut);
