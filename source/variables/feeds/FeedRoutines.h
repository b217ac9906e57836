// Data feeds as compiled programs use them. kInProgressErr: the clump waits, and finds the result in its block when it goes on; any
// other answer is the result. Any thread may ask for properties.
#pragma once
#include "variables/feeds/FeedWaits.h"

enum FeedNameKind : int32_t {
    kFeedURL = 1,     // a text's handle; the block keeps the refnum of the feed that it stands for
    kFeedObject = 2,  // the same for a shared variable's refnum
    kFeedRefnum = 3,
};

extern "C" {

// kBadAddressErr: no name. kNetTimeoutErr: a time-out of 0. kNoFeedModuleErr. The mode says whether the feed is read, written, or both.
// mode: 0 read, 1 written, 2 both, 3 read with a buffer, 4 both with a buffer. Any other value means 2.
MgErr RTFeedlinkRefOpen(OrNull<uint32_t*> refnum, const void* name, FeedNameKind kind, int32_t mode, int32_t timeoutMs,
                        DiagramFLParamBlock* block);  // kind: not kFeedRefnum; timeoutMs: not 0
MgErr RTFeedlinkRefClose(uint32_t refnum, int32_t timeoutMs, DiagramFLParamBlock* block);
MgErr RTFeedlinkRefRead(const void* nameOrRef, FeedNameKind kind, int32_t timeoutMs, Bool32 waitForNew, DiagramFLParamBlock* block);  // a first value is waited for also with 0
MgErr RTFeedlinkRefWrite(const void* nameOrRef, FeedNameKind kind, int32_t timeoutMsOrDefault, DiagramFLParamBlock* block);  // 0: the default

// 0: status and error; 1: the URL's handle; 2 and 3: the most bytes and packets that are kept, which alone can be set, from 1 on; 4 and
// 5: which part of them is in use. Null instead of a value: kNoErr.
// property: 0 to 5: see FeedlinkGetProperty.
MgErr FeedlinkGetProperty(uint32_t refnum, int32_t property, OrNull<void*> value);  // value: by property, 0: int32_t[2], 1: LStrHandle*, 2 and 3: int32_t*, 4 and 5: double*
MgErr FeedlinkSetProperty(uint32_t refnum, int32_t property, OrNull<const void*> value);  // property: 2 or 3; value: an int32_t from 1

}
