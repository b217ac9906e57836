// The bits of a link object's flag word. Walks over the graph mark what they have seen in bits of their own, which
// they reserve for as long as they run.
#pragma once
#include "core/Flags.h"
#include "core/MgErr.h"

enum LinkObjFlag : uint64_t {
    kObjIncomplete = 1 << 0,           // until CompleteCreationHead
    kObjHasLinkErrors = 1 << 3,
    kObjOnPurgeList = 1 << 4,          // of the close operation, as is the next
    kObjOnCloseList = 1 << 5,
    kObjMarkedForPurge = 1 << 6,
    kObjRemoveTested = 1 << 9,
    kObjBeingRemoved = 1 << 15,
    kObjNeedsRemove = 1 << 16,
    kObjRenamed = 1 << 17,             // program units: their partial load has finished
    kObjRecalcPending = 1 << 19,       // no news about good or bad goes to the object, nor about it
    kObjFrozen = 1 << 20,              // takes no part in good and bad
    kObjUnlisted = 1 << 22,            // never entered the link table
    kObjKeptOnDodge = 1 << 24,
    kObjPostPending = 1 << 25,         // a purge or close is posted to the main loop
    kObjClosePostPending = 1 << 26,    // ... and it is a close
    kObjRenameFollower = 1 << 28,
};
using LinkObjFlags = uint64_t;  // those, and marks that walks have reserved
constexpr int32_t kFirstDynamicFlag = 29;
// Cleared on an object that stays, and on all at the start of a close operation.
constexpr uint64_t kObjStartOpClearFlags_MASK = 0x01A3823C;

// The bits of a link reference's flag word.
enum LinkRefFlag : uint32_t {
    kRefLinkError = 0x8,
    kRefLoadTried = 0x10,       // a second LoadRefee does nothing
    kRefIncomplete = 0x20,      // until CompleteCreationHead
    kRefRenamed = 0x40,
    kRefExcluded = 0x80,        // carries no news about good or bad
    kRefPatching = 0x100,
    kRefBeingRemoved = 0x200,
};
FLAGS(LinkRefFlag)

// Bits of the flag word from kFirstDynamicFlag on, reserved until the end of the scope; then they are cleared on all
// link objects. There are 35: running out of them stops the engine. Only the linker's thread has any.
class AutoLinkObjFlags {
public:
    enum Kind : int32_t { kTransient = 0, kPersistent = 1, kNeither = 2 };

    AutoLinkObjFlags() = default;
    AutoLinkObjFlags(int32_t count, Kind kind);
    // Bit i of a mask says what the i-th bit is.
    AutoLinkObjFlags(int32_t count, uint64_t persistentBits, uint64_t transientBits) { Reserve(count, persistentBits, transientBits); }
    ~AutoLinkObjFlags();
    AutoLinkObjFlags(const AutoLinkObjFlags&) = delete;
    AutoLinkObjFlags& operator=(const AutoLinkObjFlags&) = delete;

    void Reserve(int32_t count, uint64_t persistentBits, uint64_t transientBits);
    uint64_t Mask() const { return m_mask; }
    uint64_t Flag(int32_t i) const;  // the i-th bit of a row of neighbours

private:
    uint64_t m_mask = 0;
};
