// What compiled code calls to use end points of network streams: numbered routines, with the conventions of
// VariableCallbacks.h. None waits: each says what to wait for before the next try. kBadObjRefErr also: the refnum is no stream's.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/LString.h"

struct DSHeader;

enum StreamEndPointKind : int32_t { kStreamReader = 0, kStreamWriter = 1 };

// Where there was none. A null address creates nothing. kNoStreamBufferErr: no room for any element; kNoStreamAddressErr
// bufferCount: how many elements the end point's buffer holds, from 1.
MgErr CreateNetworkEndPointCallback(OrNull<const LStrHandle*> address, DSHeader* dataSpace, int32_t typeIndexOrNone, int32_t refnumTypeIndex,
                                    StreamEndPointKind kind, int32_t bufferCount, Bool32* isErrorInOut);
// Opens the refnum's end point, which exists. Without a kind its type says which it is.
MgErr CreateStreamCallback(const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndexOrNone, int32_t refnumTypeIndex,
                           OrNull<const uint8_t*> isWriter, void* unused, Bool32* isErrorInOut);
// Without an address it waits to be linked. kStreamNoPathErr; kStreamRelativePathErr
MgErr LinkStreamCallback(const uint32_t* refnum, DSHeader* dataSpace, OrNull<const LStrHandle*> address, Bool32* isErrorInOut);
MgErr WaitUntilLinkedStreamCallback(const uint32_t* refnum, uint32_t* occurrence, uint8_t* notLinked, Bool32* isErrorInOut);
MgErr LinkTimedOutCallback(const uint32_t* refnum, Bool32* isErrorInOut);
// mode: 0: until the peer has taken all; 1: until the end point's own buffer is empty.
MgErr SetFlushStreamCallback(const uint32_t* refnum, uint32_t* occurrence, int32_t mode, Bool32* isErrorInOut);
// Mode 0: whether the peer has yet to take data; 1: whether the end point's own buffer has some. For writers
MgErr FlushAndWaitUntilEmptyStreamCallback(const uint32_t* refnum, uint8_t* isPending, int32_t mode, Bool32* isErrorInOut);

// Several elements, in an array. The count may be -1: all there are.
MgErr StreamMultiElementReadWithTimeoutCallback(Bool32 explicitOnly, const int32_t* countOrAll, const uint32_t* refnum, DSHeader* dataSpace,
                                                int32_t typeIndex, Bool32 skipTypeCheck, TrueIfOne readTimestamps, void* data, void* unused,
                                                uint8_t* timedOut, uint8_t* mustWait, uint32_t* occurrence, Bool32* isErrorInOut);
MgErr StreamMultiElementWriteWithTimeoutCallback(Bool32 explicitOnly, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                                 Bool32 skipTypeCheck, const void* data, uint8_t* timedOut, uint8_t* mustWait, uint32_t* occurrence,
                                                 Bool32* isErrorInOut);

extern "C" {

// As those of TagOpen.h, for the one class of streams.
OUTSIDE_API MgErr fq_variable_dynamic_DataExchange_TagOpen(const LStrHandle* unused, OrNull<LStrHandle> leafClass, LStrHandle address, uint32_t* refnum,
                                                           const uint32_t* unused2);
OUTSIDE_API MgErr fq_variable_dynamic_DataExchange_TagLeafClassForTag(const LStrHandle* address, OrNull<LStrHandle> className, const uint32_t* unused,
                                                                      LStrHandle* leafClass, LStrHandle* resolved, Bool32* isProxied);

}  // extern "C"
