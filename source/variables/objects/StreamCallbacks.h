// Numbered routines with which compiled code uses end points of network streams. The conventions
// are those of VariableCallbacks.h. None of them blocks: each returns the occurrence to wait for
// before the next try. kBadObjRefErr is also returned for refnums of other objects.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

struct DSHeader;

enum StreamEndPointKind : int32_t { kStreamReader = 0, kStreamWriter = 1 };

// Creates an end point, which must not exist yet, with a buffer for bufferCount elements, at least
// 1. Does nothing if address is null. Returns kNoStreamBufferErr if bufferCount is smaller, or
// kNoStreamAddressErr.
MgErr CreateNetworkEndPointCallback(OrNull<const LStrHandle*> address, DSHeader* dataSpace, int32_t typeIndexOrNone, int32_t refnumTypeIndex,
                                    StreamEndPointKind kind, int32_t bufferCount, Bool32* isErrorInOut);
// Opens the existing end point of the refnum. If isWriter is null, the refnum's type says whether
// it reads or writes.
MgErr CreateStreamCallback(const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndexOrNone, int32_t refnumTypeIndex,
                           OrNull<const uint8_t*> isWriter, void* unused, Bool32* isErrorInOut);
// Links the end point to the one at address. If address is null, it waits until the other end point
// links to it. Returns kStreamNoPathErr or kStreamRelativePathErr.
MgErr LinkStreamCallback(const uint32_t* refnum, DSHeader* dataSpace, OrNull<const LStrHandle*> address, Bool32* isErrorInOut);
MgErr WaitUntilLinkedStreamCallback(const uint32_t* refnum, uint32_t* occurrence, uint8_t* notLinked, Bool32* isErrorInOut);
MgErr LinkTimedOutCallback(const uint32_t* refnum, Bool32* isErrorInOut);
// Mode 0 waits until the peer has received everything, mode 1 until the end point's own buffer is
// empty.
MgErr SetFlushStreamCallback(const uint32_t* refnum, uint32_t* occurrence, int32_t mode, Bool32* isErrorInOut);
// For writers. *isPending says whether the peer still has to receive data (mode 0), or whether the
// end point's own buffer contains data (mode 1).
MgErr FlushAndWaitUntilEmptyStreamCallback(const uint32_t* refnum, uint8_t* isPending, int32_t mode, Bool32* isErrorInOut);

// These two transfer several elements in an array. *countOrAll is -1 to read all elements that have
// arrived.
MgErr StreamMultiElementReadWithTimeoutCallback(Bool32 explicitOnly, const int32_t* countOrAll, const uint32_t* refnum, DSHeader* dataSpace,
                                                int32_t typeIndex, Bool32 skipTypeCheck, TrueIfOne readTimestamps, void* data, void* unused,
                                                uint8_t* timedOut, uint8_t* mustWait, uint32_t* occurrence, Bool32* isErrorInOut);
MgErr StreamMultiElementWriteWithTimeoutCallback(Bool32 explicitOnly, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                                 Bool32 skipTypeCheck, const void* data, uint8_t* timedOut, uint8_t* mustWait, uint32_t* occurrence,
                                                 Bool32* isErrorInOut);

extern "C" {

// Like the functions in TagOpen.h, for the only class of streams.
OUTSIDE_API MgErr fq_variable_dynamic_DataExchange_TagOpen(const LStrHandle* unused, OrNull<LStrHandle> leafClass, LStrHandle address, uint32_t* refnum,
                                                           const uint32_t* unused2);
OUTSIDE_API MgErr fq_variable_dynamic_DataExchange_TagLeafClassForTag(const LStrHandle* address, OrNull<LStrHandle> className, const uint32_t* unused,
                                                                      LStrHandle* leafClass, LStrHandle* resolved, Bool32* isProxied);

}  // extern "C"
