// Routines with which compiled programs use data feeds. They return kInProgressErr if the clump has
// to wait; when it continues, the result is in its block. Any other return value is the result
// itself. Any thread may read properties.
#pragma once
#include "variables/feeds/FeedWaits.h"

enum FeedNameKind : int32_t {
    kFeedURL = 1,     // name points to the handle of a text; the block stores the refnum of its feed
    kFeedObject = 2,  // name points to the refnum of a shared variable; the block stores the refnum of its feed
    kFeedRefnum = 3,
};

extern "C" {

// Opens a feed. mode is 0 to read it, 1 to write it, 2 for both, 3 to read with a buffer, and 4 for
// both with a buffer; other values mean 2. Returns kBadAddressErr if there is no name,
// kNetTimeoutErr if timeoutMs is 0, or kNoFeedModuleErr.
MgErr RTFeedlinkRefOpen(OrNull<uint32_t*> refnum, const void* name, FeedNameKind kind, int32_t mode, int32_t timeoutMs,
                        DiagramFLParamBlock* block);  // kind must not be kFeedRefnum
MgErr RTFeedlinkRefClose(uint32_t refnum, int32_t timeoutMs, DiagramFLParamBlock* block);
// Waits for a first value even if waitForNew is 0.
MgErr RTFeedlinkRefRead(const void* nameOrRef, FeedNameKind kind, int32_t timeoutMs, Bool32 waitForNew, DiagramFLParamBlock* block);
// Writes a value. A time-out of 0 means the default.
MgErr RTFeedlinkRefWrite(const void* nameOrRef, FeedNameKind kind, int32_t timeoutMsOrDefault, DiagramFLParamBlock* block);

// Reads a property into value:
// - 0: status and error, an int32_t[2]
// - 1: the URL, an LStrHandle*
// - 2 and 3: the greatest number of bytes and of packets that are buffered, an int32_t*
// - 4 and 5: the fraction of these that is in use, a double*
// Returns kNoErr if value is null. Only 2 and 3 can be set, to at least 1.
MgErr FeedlinkGetProperty(uint32_t refnum, int32_t property, OrNull<void*> value);
MgErr FeedlinkSetProperty(uint32_t refnum, int32_t property, OrNull<const void*> value);  // property: 2 or 3; value: an int32_t, at least 1

}
