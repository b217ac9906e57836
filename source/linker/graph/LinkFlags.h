// The flag bits of link objects. Functions that traverse the graph mark visited objects with bits of their own, which
// they reserve while they run.
#pragma once
#include "core/Flags.h"
#include "core/MgErr.h"

enum LinkObjFlag : uint64_t {
    kObjIncomplete = 1 << 0,           // until CompleteCreationHead is called
    kObjHasLinkErrors = 1 << 3,
    kObjOnPurgeList = 1 << 4,          // in the close operation's purge list; the next flag: in its close list
    kObjOnCloseList = 1 << 5,
    kObjMarkedForPurge = 1 << 6,
    kObjRemoveTested = 1 << 9,
    kObjBeingRemoved = 1 << 15,
    kObjNeedsRemove = 1 << 16,
    kObjRenamed = 1 << 17,             // program units: the partial load has finished
    kObjRecalcPending = 1 << 19,       // isn't notified of good and bad states, and others aren't notified of its state
    kObjFrozen = 1 << 20,              // takes no part in good and bad states
    kObjUnlisted = 1 << 22,            // never entered the link table
    kObjKeptOnDodge = 1 << 24,
    kObjPostPending = 1 << 25,         // a purge or close is posted to the main loop
    kObjClosePostPending = 1 << 26,    // the posted operation is a close
    kObjRenameFollower = 1 << 28,
};
using LinkObjFlags = uint64_t;  // LinkObjFlag values and reserved marks
constexpr int32_t kFirstDynamicFlag = 29;
// Cleared on an object that isn't removed, and on all objects at the start of a close operation.
constexpr uint64_t kObjStartOpClearFlags_MASK = 0x01A3823C;

// The bits of a link reference's flag word.
enum LinkRefFlag : uint32_t {
    kRefLinkError = 0x8,
    kRefLoadTried = 0x10,       // LoadRefee does nothing if it is called again
    kRefIncomplete = 0x20,      // until CompleteCreationHead is called
    kRefRenamed = 0x40,
    kRefExcluded = 0x80,        // doesn't pass on good and bad states
    kRefPatching = 0x100,
    kRefBeingRemoved = 0x200,
};
FLAGS(LinkRefFlag)

// Reserves flag bits, from kFirstDynamicFlag on, until the end of the scope; they are then cleared on all link
// objects. There are 35 such bits. If none is left, the engine stops. Only the linker's thread may use this.
class AutoLinkObjFlags {
public:
    enum Kind : int32_t { kTransient = 0, kPersistent = 1, kNeither = 2 };

    AutoLinkObjFlags() = default;
    AutoLinkObjFlags(int32_t count, Kind kind);
    // Bit i of each mask gives the property of the i-th reserved bit.
    AutoLinkObjFlags(int32_t count, uint64_t persistentBits, uint64_t transientBits) { Reserve(count, persistentBits, transientBits); }
    ~AutoLinkObjFlags();
    AutoLinkObjFlags(const AutoLinkObjFlags&) = delete;
    AutoLinkObjFlags& operator=(const AutoLinkObjFlags&) = delete;

    void Reserve(int32_t count, uint64_t persistentBits, uint64_t transientBits);
    uint64_t Mask() const { return m_mask; }
    uint64_t Flag(int32_t i) const;  // the i-th of the reserved bits, which are adjacent

private:
    uint64_t m_mask = 0;
};
