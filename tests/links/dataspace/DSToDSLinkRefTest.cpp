/*
 * Follows the addresses that a reference between data spaces writes into the caller's data. A
 * DSToDSLinkRef holds the offsets of its places; binding fills them with the callee's data space,
 * and removing the callee clears them again. Some callees need clones, and NoClones stands in as
 * the service that is asked for them, so the tests can compare the requests while the call falls
 * back to the callee itself. Reentrancy dresses a unit up so that the linker considers clones for
 * it.
 */
#include "links/dataspace/DSToDSLinkRef.h"
#include "exec/dataspace/CodeMsg.h"
#include "linker/LinkerImports.h"
#include "units/graph/UnitsWithData.h"

namespace {

// Makes no clones, but records the requests for them.
struct NoClones : IJQClone {
    NoClones() { Component<IJQClone>::Provide(this); }
    ~NoClones() { Component<IJQClone>::Provide(nullptr); }
    Gexon* NewCloneKQ(Gexon*, const LinkIdentity& caller, int32_t, int32_t place, DSLinkObj*, bool preallocated) override
    {
        // Notes the caller's name, a "?" if a place is given, and " in advance" for a preallocated
        // clone, as in "Caller in advance".
        asked.push_back(caller.GetDelimitedName() + (place < 0 ? "" : "?") + (preallocated ? " in advance" : ""));
        return nullptr;
    }
    std::vector<std::string> asked;
};

class DSToDSLinkRefTest : public UnitsWithData {
protected:
    // Returns the place itself and not a copy, so tests can also write to it.
    static DataSpace*& CalleeAt(const DSLinkObj* caller, int32_t offset) { return At<DataSpace*>(caller, offset); }
};

}  // namespace

TEST_F(DSToDSLinkRefTest, WritesTheCalleeWhereTheCodeLooksForIt)
{
    DSLinkObj* const caller = UnitWithData("Caller");
    // Filled with something other than null, so that the clearing below can be seen. The offset
    // kEnd - 8 is the last one at which a pointer of eight bytes still fits.
    CalleeAt(caller, kFirst) = CalleeAt(caller, kEnd - 8) = reinterpret_cast<DataSpace*>(-1);
    MgErr err = kNoErr;
    DSToDSLinkRef* const ref = DSToDSLinkRef::Create(&err, Ident("Callee"), caller, kFirst, false);
    // The same callee in another case gives the same reference, which then has two places.
    EXPECT_EQ(DSToDSLinkRef::Create(&err, Ident("callee"), caller, kEnd - 8, false), ref);
    EXPECT_EQ(CalleeAt(caller, kFirst), nullptr);
    EXPECT_EQ(CalleeAt(caller, kEnd - 8), nullptr);

    // Nothing but the creation of the callee is needed: the waiting reference is bound and fills
    // both places.
    DSLinkObj* const callee = UnitWithData("Callee");
    EXPECT_EQ(CalleeAt(caller, kFirst), callee->GetDS());
    EXPECT_EQ(CalleeAt(caller, kEnd - 8), callee->GetDS());
    // Returns 0 as long as another place is left. Removing the last one further down returns 1,
    // and the reference goes with it.
    EXPECT_EQ(ref->RemoveRef(kFirst), 0);
    EXPECT_EQ(CalleeAt(caller, kFirst), nullptr);
    EXPECT_EQ(UnitOf(callee)->m_linkObj->RemoveNoRecurse(), kNoErr);
    // The place must not keep the address of a data space that has gone.
    EXPECT_EQ(CalleeAt(caller, kEnd - 8), nullptr);
    EXPECT_EQ(ref->RemoveRef(kEnd - 8), 1);
    EXPECT_EQ(caller->GetRefs().Count(), 0);
}

TEST_F(DSToDSLinkRefTest, WritesNowhereElse)
{
    DSLinkObj* const caller = UnitWithData("Caller");
    DSLinkObj* const callee = UnitWithData("Callee");
    MgErr err = kNoErr;
    DSToDSLinkRef* const ref = DSToDSLinkRef::Create(&err, Ident("Callee"), caller, offsetof(DSHeader, callerWord), false);
    // This place in the header takes only the low 32 bits of the address, unlike the places in the
    // data, which hold whole pointers.
    EXPECT_EQ(caller->GetDS()->Header()->callerWord, int32_t(uintptr_t(callee->GetDS())));
    caller->GetDS()->Header()->callerWord = 0;
    // Drops earlier lines, so that exactly one line for each of the five offsets is counted.
    m_lines.Take();
    // Each offset fails in its own way: before the first place, only four bytes left for a pointer
    // of eight, right at the end, so large that adding the size would overflow, and negative.
    for (const int32_t offset : {kFirst - 4, kEnd - 4, kEnd, INT32_MAX, -8})
        ref->InsertOffset(offset);
    EXPECT_EQ(m_lines.Take().size(), 5u);
    DSSetLocked(caller->GetDS(), true);
    // The offset is remembered although nothing is written to a locked data space. RepatchOffsets
    // catches up after the unlocking.
    ref->InsertOffset(kFirst);
    EXPECT_EQ(CalleeAt(caller, kFirst), nullptr);
    DSSetLocked(caller->GetDS(), false);
    EXPECT_EQ(ref->RepatchOffsets(caller->GetDS()), kNoErr);
    EXPECT_EQ(CalleeAt(caller, kFirst), callee->GetDS());
}

// The saved data of a clone may contain the address of a callee that was deleted since.
TEST_F(DSToDSLinkRefTest, NewDataSpacesNameNobodyWhoIsGone)
{
    DSLinkObj* const caller = UnitWithData("Caller");
    MgErr err = kNoErr;
    // No unit is called "Callee", so the reference waits and its place has to be null in each data
    // space of the caller.
    ASSERT_TRUE(DSToDSLinkRef::Create(&err, Ident("Callee"), caller, kFirst, false));
    DataSpace* const copy = DataSpaceCreate(&err, UnitOf(caller), 4, 0, UnitOf(caller)->m_dstm);
    auto& callee = *DSDatum<DataSpace*>(copy->Header(), kFirst);
    callee = reinterpret_cast<DataSpace*>(0x44);
    // Adding the data space is what patches it: the old address is overwritten with null, as the
    // reference has no refee.
    EXPECT_EQ(caller->AddParallelDS(copy), kNoErr);
    EXPECT_EQ(callee, nullptr);
    // The caller has to forget the copy before it is disposed of, or later patches would write
    // into freed memory.
    EXPECT_EQ(caller->RemoveParallelDS(copy), kNoErr);
    DataSpaceDispose(copy);
}

// Two references turn out to mean the same unit, and are merged.
TEST_F(DSToDSLinkRefTest, TakesOverThePlacesOfAnother)
{
    DSLinkObj* const caller = UnitWithData("Caller");
    DSLinkObj* const callee = UnitWithData("Callee");
    UnitWithData("Alias");
    MgErr err = kNoErr;
    DSToDSLinkRef* const ref = DSToDSLinkRef::Create(&err, Ident("Callee"), caller, kFirst, false);
    DSToDSLinkRef* const other = DSToDSLinkRef::Create(&err, Ident("Alias"), caller, kFirst + 8, false);
    // The place at kFirst + 8 moves from other to ref and now leads to Callee instead of Alias.
    // The caller is left with one reference.
    EXPECT_EQ(ref->MergeRef(other), kNoErr);
    EXPECT_EQ(CalleeAt(caller, kFirst), callee->GetDS());
    EXPECT_EQ(CalleeAt(caller, kFirst + 8), callee->GetDS());
    EXPECT_EQ(caller->GetRefs().Count(), 1);
}

namespace {

// Gives a unit the code of this platform, as far as the linker needs it.
class Reentrancy {
public:
    // Lends the unit pointers to members of this object, so it has to be destroyed while the unit
    // still exists.
    Reentrancy(Gexon* unit, KQPersistFlags1 flags) : m_unit(unit)
    {
        m_code.platform = kThisPlatform;
        m_block.data = reinterpret_cast<uint8_t*>(&m_code);
        unit->m_execution.codeBlock = &m_block;
        unit->m_persistFlags1 = flags;
        unit->m_execution.dataBlock->Header()->procs = m_procs;
    }
    // Takes the lent pointers back before the members they lead to are gone.
    ~Reentrancy()
    {
        m_unit->m_execution.codeBlock = nullptr;
        m_unit->m_execution.dataBlock->Header()->procs = nullptr;
    }
    // A copy would share the unit but not the members lent to it, and the first of the two to end
    // would take the pointers away from the other.
    Reentrancy(const Reentrancy&) = delete;
    Reentrancy& operator=(const Reentrancy&) = delete;

private:
    Gexon* m_unit;
    CodeEntry m_code{};
    AlignedBlock m_block{};
    CodeProc m_procs[kCodeProcs] = {};
};

}  // namespace

TEST_F(DSToDSLinkRefTest, PlacesThatAreTakenOverStillGetClonesInAdvance)
{
    NoClones clones;
    DSLinkObj* const caller = UnitWithData("Caller");
    const Reentrancy callee(UnitOf(UnitWithData("Callee")), kKQReentrant | kKQSharedClones);
    MgErr err = kNoErr;
    DSToDSLinkRef* const ref = DSToDSLinkRef::Create(&err, Ident("Callee"), caller, kFirst, false);
    // No unit has this name, so the wish for a clone in advance cannot be acted on yet and stays
    // with the place.
    DSToDSLinkRef* const waiting = DSToDSLinkRef::Create(&err, Ident("Its new name"), caller, kFirst + 8, true);
    // The place reaches a callee that exists, so its clone is asked for now. The place at kFirst
    // never wanted one in advance, which leaves a single request.
    EXPECT_EQ(ref->MergeRef(waiting), kNoErr);
    EXPECT_EQ(clones.asked, std::vector<std::string>{"Caller in advance"});
}

// A damaged file can claim that a unit calls itself although its clones aren't shared. Each clone would then ask for another one.
TEST_F(DSToDSLinkRefTest, UnitsThatCallThemselvesGetNoClonesWithoutEnd)
{
    struct PatchesClones : NoClones {
        Gexon* NewCloneKQ(Gexon* callee, const LinkIdentity& caller, int32_t clone, int32_t place, DSLinkObj* object, bool preallocated) override
        {
            (void)NoClones::NewCloneKQ(callee, caller, clone, place, object, preallocated);
            // The limit lets the test end with a wrong count instead of a stack overflow if the
            // recursion isn't stopped.
            if (asked.size() < 10)
                (void)ref->RepatchOffsets(object->GetDS());  // a new clone binds its own places in this way
            return nullptr;
        }
        DSToDSLinkRef* ref = nullptr;
    } clones;
    DSLinkObj* const unit = UnitWithData("Unit");
    MgErr err = kNoErr;
    clones.ref = DSToDSLinkRef::Create(&err, Ident("Unit"), unit, kFirst, false);
    // Set up after Create, so that making the reference asks for no clone while clones.ref is
    // still null.
    const Reentrancy reentrancy(UnitOf(unit), kKQReentrant);
    for (int time = 0; time < 2; time++) {
        EXPECT_EQ(clones.ref->RepatchOffsets(unit->GetDS()), kNoErr);
        // One request for each round, although the request itself patches again. The second round
        // shows that the block on nested requests is lifted afterwards.
        EXPECT_EQ(clones.asked.size(), time + 1u);
        EXPECT_EQ(CalleeAt(unit, kFirst), unit->GetDS());
    }
}

// The flags of a callee, whether the caller wants a clone in advance, and the requests that should
// follow.
struct CloneCase {
    const char* name;
    KQPersistFlags1 callee;
    bool preallocate;
    std::vector<std::string> asked;
};
class CallNeedsClone : public DSToDSLinkRefTest, public testing::WithParamInterface<CloneCase> {};

TEST_P(CallNeedsClone, ByTheCalleesKind)
{
    NoClones clones;
    DSLinkObj* const caller = UnitWithData("Caller");
    // The callee exists before the reference is made, so Create binds at once and any request
    // comes from that call.
    DSLinkObj* const callee = UnitWithData("Callee");
    const Reentrancy reentrancy(UnitOf(callee), GetParam().callee);
    MgErr err = kNoErr;
    (void)DSToDSLinkRef::Create(&err, Ident("Callee"), caller, kFirst, GetParam().preallocate);
    EXPECT_EQ(clones.asked, GetParam().asked);
    EXPECT_EQ(CalleeAt(caller, kFirst), callee->GetDS());  // no clone could be made, so the call leads to the unit itself
}

// A plain callee gets no clone even if one is wanted in advance. A reentrant one asks for it right
// away, and with shared clones a request comes only in advance.
INSTANTIATE_TEST_SUITE_P(Kinds, CallNeedsClone, testing::Values(
    CloneCase{"Plain",          KQPersistFlags1(),               true,  {}},
    CloneCase{"Reentrant",      kKQReentrant,                    false, {"Caller"}},
    CloneCase{"Pooled",         kKQReentrant | kKQSharedClones,  false, {}},
    CloneCase{"PooledInAdvance", kKQReentrant | kKQSharedClones, true,  {"Caller in advance"}}),
    [](const auto& info) { return info.param.name; });
