/*
 * Checks how a unit's call of a function in an outside library gets its addresses, and how it
 * loses them. The data space holds a Place at kFirst, which gives the offset of a Record and the
 * names of up to three helpers. Creating a reference with Call looks for the library and function
 * and fills the Record, which the tests read back through CallRecord. The Place must therefore be
 * complete before Call, while removing the library or function later clears the Record again.
 */
#include "links/external/DSToExtFuncLinkRef.h"
#include "context/IPaths.h"
#include "core/memory/AutoDeletor.h"
#include "platform/FileSystem.h"
#include "support/Places.h"
#include "units/graph/BadRefs.h"
#include "units/graph/UnitsWithData.h"
#include <filesystem>

namespace {

class OutsideCallTest : public UnitsWithData {
protected:
    // The record begins behind the Place at kFirst, so that filling one leaves the other intact.
    // With 4-byte pointers, the three names take 12 of these 20 bytes.
    static constexpr int32_t kRecord = kFirst + 20;
    using Place = DSToExtFuncLinkRef::Place;
    using Record = DSToExtFuncLinkRef::Record;

    OutsideCallTest()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        std::filesystem::copy_file(TEST_MODULES "/outside.out", RootFolder() + "/c/outside.out");
        // The empty braces make the three names null, so a test that sets none asks for no
        // helpers.
        At<Place>(m_caller, kFirst) = {kRecord, 0, {}};
    }

    // The function is named as library:function:C. Creation also returns kNoErr if the library or
    // function is missing, so a test has to look at the refee, the record or the bad state to
    // learn whether it was found.
    DSToExtFuncLinkRef* Call(const std::string& function, const std::string& itsPath = "/c/outside.out")
    {
        const PathRef path = UnixPath(itsPath);
        GenericList<int32_t> offsets;
        EXPECT_EQ(offsets.Insert(kFirst, kListEnd), kNoErr);
        auto* const ref = new DSToExtFuncLinkRef(LinkIdentity(QualifiedName(function), nullptr, &path), m_caller, offsets);
        EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, true), kNoErr);
        return ref;
    }
    // This refers to the data space itself, not to a copy, so a later call shows what a removal
    // has changed.
    const Record& CallRecord() { return At<Record>(m_caller, kRecord); }

    // This initializer runs before the constructor's body, which already writes to the caller's
    // data.
    DSLinkObj* const m_caller = UnitWithData("Caller");
};

}  // namespace

TEST_F(OutsideCallTest, TheCodeFindsTheFunctionAndItsHelpers)
{
    AutoDSHandle<UHandle> reserved, missing;
    // These are strings with a length byte in front: 8 and the eight letters of Reserved make 9
    // bytes.
    EXPECT_EQ(DSCopyBlockToHandle(reserved.Slot(), "\x8Reserved", 9), kNoErr);
    EXPECT_EQ(DSCopyBlockToHandle(missing.Slot(), "\x4None", 5), kNoErr);
    At<Place>(m_caller, kFirst).names[0] = reserved;
    At<Place>(m_caller, kFirst).names[2] = missing;
    DSToExtFuncLinkRef* const ref = Call("outside.*:Twice:C");
    ASSERT_TRUE(CallRecord().function) << testing::PrintToString(m_lines.Take());
    EXPECT_EQ(reinterpret_cast<int (*)(int)>(CallRecord().function)(21), 42);
    // Slot 0 names a helper that the library has, slot 1 names none, and slot 2 names one that it
    // lacks. A missing helper leaves its callback null without making the unit bad, unlike a
    // missing function.
    EXPECT_TRUE(CallRecord().callbacks[0] && !CallRecord().callbacks[1] && !CallRecord().callbacks[2]);
    EXPECT_FALSE(UnitOf(m_caller)->m_linkObj->IsBad());

    // The reference leads to the function, and the function's first reference leads to the
    // library. Removing the library has to reach the caller's data over both steps, or the record
    // would keep addresses of code that is gone.
    const LinkObjWatcher library(ref->GetRefee()->GetRefs().At(0)->GetRefee());
    EXPECT_EQ(library.Get()->RemoveNoRecurse(), kNoErr);
    EXPECT_EQ(CallRecord().function, nullptr);
    EXPECT_EQ(CallRecord().callbacks[0], nullptr);
    EXPECT_TRUE(UnitOf(m_caller)->IsBad());
}

namespace {
// Provides itself as the IPaths component as long as it lives, and leaves none behind. A search
// for a file that isn't at its saved path then looks in /c.
struct LooksInC final : IPaths {
    LooksInC() { Component<IPaths>::Provide(this); }
    ~LooksInC() { Component<IPaths>::Provide(nullptr); }
    std::vector<PathRef> KQSearchPaths() override { return {UnixPath("/c")}; }
};
}  // namespace

// The second call finds the library in memory, and gets its name in the loaded library's spelling.
TEST_F(OutsideCallTest, FindsALibraryThatMoved)
{
    const LooksInC paths;
    const PathRef found = UnixPath("/c/outside.out");
    const LinkIdentity expected(QualifiedName("outside.out:Twice:C"), nullptr, &found);
    for (const char* function : {"outside.out:Twice:C", "OutSide.out:Twice:C"}) {
        DSToExtFuncLinkRef* const ref = Call(function, "/old/outside.out");
        ASSERT_TRUE(ref->GetRefee()) << function;
        EXPECT_TRUE(CallRecord().function) << function;
        EXPECT_EQ(ref->Identity().CompareFull(expected), 0) << function;
        // The refee has to be taken before the reference is removed. The function is removed as
        // well, so that the second spelling must find it again in the library.
        const LinkObjWatcher called(ref->GetRefee());
        EXPECT_EQ(ref->RemoveNoRecurse(), kNoErr);
        EXPECT_EQ(called.Get()->RemoveNoRecurse(), kNoErr);
    }
}

// Two programs have libraries of the same name in their own folders. The second program is told that it calls the first one's library.
TEST_F(OutsideCallTest, LibrariesOfOneNameAreTheFirst)
{
    std::filesystem::create_directory(RootFolder() + "/c/two");
    std::filesystem::copy_file(TEST_MODULES "/outside.out", RootFolder() + "/c/two/outside.out");
    // Call isn't given this state, but the problems of its loading are collected here while it
    // exists.
    const LoadState load(LinkIdentity(), LoadStateFlags::kNoDialog);
    EXPECT_EQ(Call("outside.out:Twice:C")->RemoveNoRecurse(), kNoErr);
    EXPECT_TRUE(load.problems.empty());
    Call("outside.out:Twice:C", "/c/two/outside.out");
    EXPECT_TRUE(CallRecord().function);
    EXPECT_EQ(load.problems, std::vector<std::string>{"/c/two/outside.out: not loaded, because /c/outside.out has its name, and is in memory"});
}

TEST_F(OutsideCallTest, WhatIsMissingMakesTheUnitBad)
{
    // First the library exists without the function, then the library itself is missing. Either
    // the reference or the unit may carry the bad state, so the test accepts both.
    for (const char* function : {"outside.out:None:C", "nowhere.out:Twice:C"}) {
        LinkRef* const ref = Call(function);
        EXPECT_EQ(CallRecord().function, nullptr);
        EXPECT_TRUE(ref->PatchStatusBad() || UnitOf(m_caller)->m_linkObj->IsBad()) << function;
        EXPECT_EQ(ref->RemoveNoRecurse(), kNoErr);
    }
}

// The unit stays bad even if its references are checked again after a change of others.
TEST_F(OutsideCallTest, AUnitStaysBadWhileALibraryLacksItsFunction)
{
    Call("outside.out:None:C");
    EXPECT_TRUE(UnitOf(m_caller)->IsBad());
    RecheckKQBaseRefs(UnitOf(m_caller), false);
    EXPECT_TRUE(UnitOf(m_caller)->IsBad());
}

TEST_F(OutsideCallTest, NewDataSpacesCallNothingThatIsGone)
{
    const LinkObjWatcher function(Call("outside.*:Twice:C")->GetRefee());
    EXPECT_EQ(function.Get()->RemoveNoRecurse(), kNoErr);
    MgErr err = kNoErr;
    DataSpace* const copy = DataSpaceCreate(&err, UnitOf(m_caller), 4, 0, UnitOf(m_caller)->m_dstm);
    *DSDatum<Place>(copy->Header(), kFirst) = At<Place>(m_caller, kFirst);
    Record& record = *DSDatum<Record>(copy->Header(), kRecord);
    // Any address that isn't null will do here. It stands for one that was copied from a data
    // space in use.
    record.function = record.instanceData = this;
    EXPECT_EQ(m_caller->AddParallelDS(copy), kNoErr);
    EXPECT_EQ(record.function, nullptr);
    EXPECT_EQ(record.instanceData, nullptr);
    // The link object has to forget the copy before it is disposed, or it would keep a pointer to
    // freed memory.
    EXPECT_EQ(m_caller->RemoveParallelDS(copy), kNoErr);
    DataSpaceDispose(copy);
}

TEST_F(OutsideCallTest, AddressesFromAFileAreNotFollowed)
{
    // Nothing is mapped at so low an address, so following one of these pointers would crash the
    // test. The names in the first test are real handles, and are used.
    const auto nowhere = reinterpret_cast<PStr*>(0x44);
    At<Place>(m_caller, kFirst) = {kRecord, 0, {nowhere, nowhere, nowhere}};
    At<Record>(m_caller, kRecord).path = reinterpret_cast<PathRef*>(0x44);
    EXPECT_TRUE(Call("outside.*:Twice:C")->GetRefee());
    EXPECT_TRUE(CallRecord().function);
    EXPECT_EQ(CallRecord().callbacks[0], nullptr);
}

TEST_F(OutsideCallTest, NothingIsWrittenOutsideTheDataSpace)
{
    // Offset 0 is the header itself, whose tag is checked at the end. The others begin before the
    // data, close to its end or far behind it, and INT32_MAX overflows if a size is added. The
    // calls still return kNoErr.
    for (const int32_t record : {0, kFirst - 4, kEnd - 28, -32, INT32_MAX}) {
        At<Place>(m_caller, kFirst).record = record;
        EXPECT_EQ(Call("outside.out:Twice:C")->RemoveNoRecurse(), kNoErr);
    }
    EXPECT_EQ(m_caller->GetDS()->Header()->tag, kDSHeaderTag);
}
