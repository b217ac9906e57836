// The flag words of a program unit. Each word has a type of its own, so that a bit of one word can't be tested in another.
// Each bit has one name; bits without a name have no meaning here, but are preserved.
//     if (unit->m_persistFlags1 & kKQReentrant) ...
#pragma once
#include <cstdint>

template <int kWord> class KQFlagSet {
public:
    constexpr explicit KQFlagSet(uint32_t bits = 0) : m_bits(bits) {}
    static constexpr KQFlagSet FromBits(uint32_t bits) { return KQFlagSet(bits); }
    constexpr uint32_t GetBits() const { return m_bits; }
    static const KQFlagSet kNone, kFirstBit;

    constexpr explicit operator bool() const { return m_bits != 0; }
    constexpr KQFlagSet operator&(KQFlagSet other) const { return KQFlagSet(m_bits & other.m_bits); }
    constexpr KQFlagSet operator|(KQFlagSet other) const { return KQFlagSet(m_bits | other.m_bits); }
    constexpr KQFlagSet operator~() const { return KQFlagSet(~m_bits); }
    constexpr KQFlagSet& operator&=(KQFlagSet other) { return *this = *this & other; }
    constexpr KQFlagSet& operator|=(KQFlagSet other) { return *this = *this | other; }
    constexpr bool operator==(const KQFlagSet&) const = default;

    uint32_t m_bits;  // public, so that a bit can be a template argument
};
template <int kWord> inline constexpr KQFlagSet<kWord> KQFlagSet<kWord>::kNone{0};
template <int kWord> inline constexpr KQFlagSet<kWord> KQFlagSet<kWord>::kFirstBit{1};

using KQPersistFlags1 = KQFlagSet<1>;
using KQPersistFlags2 = KQFlagSet<2>;
using KQFlags3 = KQFlagSet<3>;
using KQFlags4 = KQFlagSet<4>;
using KQFlags5 = KQFlagSet<5>;
using KQFlags6 = KQFlagSet<6>;
using KQInstrState = KQFlagSet<7>;
static_assert(sizeof(KQInstrState) == 4);

// -- Flags that are saved in files and sent to hosts. Many are set by editors only. A flag called PropertyNNN is known only
// by the number of the property that it stands for.
constexpr KQPersistFlags1
    kKQEditorErrors{0x400003},          // errors that an editor found
    kKQOtherError{0x80000000},
    kKQBadSubKQLink{0x4},               // a reference to a callee is bad
    kKQBadBelow{0x8},                   // something that the unit uses is bad
    kKQSubKQNotReservable{0x10},        // a callee is in use elsewhere
    kKQReentrant{0x20},                 // has clones
    kKQReentrancyRequested{0x1000000},  // becomes reentrant as soon as possible
    kKQSharedClones{0x80},              // if reentrant: the clones come from a pool
    kKQNoDiagram{0x200},                // every loaded unit; its links are compared leniently
    kKQOverrideError{0x800},            // breaks a rule of its class
    kKQBadLibrary{0x2000000},           // breaks a rule of its library
    kKQSuspendOnCall{0x1000},
    kKQRunsWhenOpened{0x4000},
    kKQIdleLocked{0x2000},              // clients need rights to change it
    kKQCompileBad{0x10000},             // its code is unusable
    kKQChanged{0x80000},                // changed since it was compiled
    kKQSubroutine{0x20000},
    kKQRecordsDS{0x40000},              // its data spaces record values
    kKQTypedef{0x100000},
    kKQStrict{0x200000},                // strict type definitions have kKQTypedef, too
    kKQPaneEdited{0x800000},            // its class's control was edited; cleared by loading
    kKQPreallocates{0x4000000},
    kKQWarnings{0x60000000},
    kKQClosesPanelAfterCall{0x40},
    kKQProperty521{0x400},
    kKQShowsPanelWhenCalled{0x8000},
    kKQAnyReentrant{kKQReentrant | kKQReentrancyRequested},
    kKQAnyTypedef{kKQTypedef | kKQStrict},
    kKQErrors{kKQEditorErrors | kKQOtherError | kKQBadSubKQLink | kKQBadBelow | kKQSubKQNotReservable | kKQOverrideError |
              kKQBadLibrary | kKQCompileBad};

constexpr KQPersistFlags2
    kKQSystem{0x4},                  // part of the system, not the user's
    kKQVisible{0x8},                 // shown in lists, to hosts and profilers
    kKQTemplate{0x20},
    kKQShownWhenSaved{0x41},         // cleared by loading; clones don't have it
    kKQNotForClones{0x1000},
    kKQNoOverrideTest{0x80},
    kKQFitsItsCallees{0x100},        // cleared when a call doesn't match its callee
    kKQInlined{0x20000},
    kKQInlinedIfPossible{0xA00},     // set only if both bits are
    kKQNeverMarked{0x200000},        // changes of a class's API don't mark it as bad
    kKQClearsIndicators{0x1000000},  // clears its indicators when it starts
    kKQClassPrivateData{0x8000000},
    kKQEmbedded{0x10000000},
    kKQHandlesErrors{0x20000000},    // handles its errors by default, so it isn't inlined
    kKQRemotePanel{0x40000000},      // only shows a panel that lives on another machine
    kKQProperty600{0x2},
    kKQProperty680{0x400},
    kKQProperty644{0x4000000},
    kKQProperty611{0x80000000};

constexpr KQInstrState
    kKQAfterProbesOn{0x1},
    kKQDebugCapable{0x200},
    kKQHasDebugCode{0x40000000},
    kKQDebugRecords{0x20},       // like kKQDebugFlag2 also in the data space; sets kKQRecordsDS
    kKQDebugFlag2{0x8000},
    kKQNeedsTypes{0x1000},
    kKQNeedsTypeProp{0x11000},
    kKQNeedsCompile{0x2000},
    kKQCompileAgain{0x40000},
    kKQEditing{0x80000},
    kKQRunMode{0x800000},
    kKQNoPatching{0x400800},
    kKQHeldByEditor{0x400000},   // one of the bits of kKQNoPatching
    kKQForOtherCode{0x200000},   // its code is for another processor
    kKQNotCloneableYet{0x2000000},
    kKQRerunConstants{0x80000000},
    kKQNotFromFile{0x10000000},  // kept in memory until its run has ended
    kKQUnfinished{0x20000000},   // kept in memory until its run has ended
    kKQNotReady{kKQNeedsTypeProp | kKQNeedsCompile},
    kKQKeptByLoad{0x77B5B7FC};

// -- Flags that last while the unit is loaded
constexpr KQFlags3
    kKQRecordsDSNow{0x1},        // like kKQRecordsDS, but set for a client
    kKQSavedBad{0x2},
    kKQInArchive{0x10},
    kKQLoaded{0x400000},
    kKQMayGo{0x20},
    kKQNeverPurgeable{0x1000},
    kKQLeaving{0x80},            // being disposed of with its link object; can't be found any more
    kKQInTransaction{0x200},     // kept in memory until its run has ended
    kKQLastPartChanged{0x2000},  // the last part of its name has changed
    kKQRemoteDebugged{0x10000},  // lives in another engine; has no file here
    kKQClone{0x40000},
    kKQKeepsNoClones{0x80000},   // set while its reentrancy changes
    kKQCached{0x100000},         // a clone that waits to be used; on an original: all its clones do
    kKQGaveUpHold{0x40000000},   // a cached clone that gave up its hold; it takes it again when used
    kKQNotCloneable{0x10000000},
    kKQProperty619{0x2000000},
    kKQProperty620{0x4000000},
    kKQClearedByLoad{0x1E00E681};

constexpr KQFlags4
    kKQInTwoContexts{0x1},       // an error
    kKQError4{0x4000},           // an error
    kKQNotOnDemand{0x8},         // a compile during loading doesn't set kKQCompiledOnDemand
    kKQKeepsClones{0x800000},    // a compile doesn't make new clones
    kKQNewFromTemplate{0x1000},  // gets a name of its own
    kKQDataInTags{0x40000},      // a class's control: type and values come from its tags
    kKQOpenedToRun{0x200000},    // kept in memory until its run has ended
    kKQForMerge{0x2000000},
    kKQProxyMayGo{0x4000000};

constexpr KQFlags5
    kKQWaitsForValue{0x1},        // a probe that has received no value yet
    kKQProbeMayGo{0x80000000},
    kKQSilent{0x2},               // hosts receive no values
    kKQRefusedForRecursion{0x4},
    kKQLoadingRefs{0x400},
    kKQWasActive{0x8000},         // set while its run is ending
    kKQKeptForHost{0x80000},      // loaded by a development host that has disconnected; cleared when a host attaches to it or cleans up
    kKQFromProgramFile{0x800000},
    kKQCallsChanged{0x8000000},
    kKQMergedInto{0x10000000},
    kKQCompiledOnDemand{0x20000000},
    kKQOriginalOnly{0x40000000},  // kept in memory until its run has ended
    kKQClonesTake5{0x9};

constexpr KQFlags6
    kKQIgnoresClose{0x4},
    kKQBeingDisposedOf{0x10},
    kKQLoading{0x800},
    kKQError6{0x2000},           // an error
    kKQKeptAsSource{0x8000},     // its values are kept as source only
    kKQPurgeRequested{0x40000},  // a purge was requested, but no close
    kKQRefMarkerA{0x80000},      // marks its references
    kKQRefMarkerB{0x800000},
    kKQRenamed{0x400000},
    kKQReadOnly{0x8000000},
    kKQNoDocMods{0x2000000},     // changes made now don't count as a user's
    kKQClassOutdated{0x20000000},
    kKQSmartProbe{0x80000000},   // may use everything, and needs no place in its library
    kKQClonesTake6{0x84000400};
