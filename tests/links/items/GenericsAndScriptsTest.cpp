/*
 * Checks references to generic units, their instances and script functions. The tests write
 * references with LinkBlock, read them into units and look at the refees. Generic units are
 * represented by placeholders with a version, and a removed placeholder is replaced later, by work
 * posted to the main loop. Script functions depend on the units with their code, and bad states
 * travel from there to the callers.
 */
#include "linker/TestMainLoop.h"
#include "links/items/GenericLinks.h"
#include "links/items/LinkBlock.h"
#include "links/items/ScriptLinks.h"

// -- Generic units

static void ReadGenericRef(Gexon* unit, const char* guid)
{
    LinkBlock block;
    block.Begin(KQToGUIDLinkObjLinkRef::kType).TypedName("Generic", "/c/Generic").Raw(guid);
    EXPECT_EQ(block.Read(unit->m_linkObj), kNoErr);
}

TEST_F(LinkBlocks, APlaceholderOfAnotherVersionComesWhenItsOwnGoes)
{
    MainLoop loop;
    Gexon *const first = Unit("First"), *const second = Unit("Second");
    ReadGenericRef(first, "00000001-0000-0000-0000-000000000000");
    ReadGenericRef(second, "00000002-0000-0000-0000-000000000000");
    ReadGenericRef(second, "00000002-0000-0000-0000-000000000000");  // merged with the reference before
    // Two reads with the same name and version give one reference, so the shared placeholder below
    // counts two references, one from each unit.
    ASSERT_EQ(second->m_linkObj->GetRefs().Count(), 1);
    auto* const shared = static_cast<GUIDLinkObj*>(second->m_linkObj->GetRefs().At(0)->GetRefee());
    ASSERT_TRUE(shared);
    // The first reference made the placeholder, with 1 from the first eight digits of its GUID.
    // The second unit shares it although it asked for version 2.
    EXPECT_EQ(shared->GetGuid().data1, 1u);
    EXPECT_EQ(shared->GetRefdBy().Count(), 2);

    EXPECT_EQ(shared->RemoveNoRecurse(), kNoErr);
    // The replacement isn't made during the removal, but posted, so until the loop runs there is
    // none.
    ASSERT_EQ(loop.posted.size(), 1u);
    loop.Run();
    // The first unit asked for version 1, but now gets the placeholder of version 2. Both units
    // still share one object.
    const auto* const other = static_cast<GUIDLinkObj*>(first->m_linkObj->GetRefs().At(0)->GetRefee());
    ASSERT_TRUE(other);
    EXPECT_EQ(other->GetGuid().data1, 2u);
    loop.posted.clear();
}

TEST_F(LinkBlocks, NoPlaceholderComesIntoAClosedContext)
{
    MainLoop loop;
    TestContext closed;
    JQGuidType versions[2] = {};
    versions[1].data1 = 1;
    const LinkIdentity generic = Ident("Generic", "", closed);
    MgErr err = kNoErr;
    LinkObj* const placeholder = FindOrCreateGuidLinkObj(&err, generic, versions[0], nullptr);
    // The reference asks for another version than the placeholder has. As in the test before, this
    // makes the removal post a replacement.
    auto* const ref = new KQToGUIDLinkObjLinkRef(generic, Unit("Unit")->m_linkObj, versions[1]);
    EXPECT_EQ(LinkRef::CompleteCreation(ref, nullptr, false), kNoErr);
    EXPECT_EQ(placeholder->RemoveNoRecurse(), kNoErr);
    // The work is posted even here, so it is the work itself that has to notice the closed context
    // when it runs, and create nothing.
    ASSERT_EQ(loop.posted.size(), 1u);
    loop.Run();
    EXPECT_EQ(ref->GetRefee(), nullptr);
}

TEST_F(LinkBlocks, AnInstanceIsAUnitLikeOthers)
{
    Gexon *const instance = Unit("Instance"), *const unit = Unit("Unit");
    LinkBlock block;
    block.Begin(KQToInstantiationKQLinkRef::kType).TypedName("Generic").FlatName("Instance").Path("/c/Instance").Zeros(1);
    EXPECT_EQ(block.Read(unit->m_linkObj), kNoErr);
    // Index 0 means that the instance lists the unit as its first caller, as it would for an
    // ordinary call.
    EXPECT_EQ(instance->CallerIndex(unit), 0);
}

// The caller contains a copy of the instance's old code, so it has to be compiled again.
TEST_F(LinkBlocks, AnInlinedInstanceThatChangedIsNoticed)
{
    Gexon *const instance = Unit("Instance"), *const unit = Unit("Unit");
    instance->m_persistFlags2 |= kKQInlined;
    LinkBlock block;
    block.Begin(KQToInstantiationKQLinkRef::kType).TypedName("Generic").FlatName("Instance").Path("/c/Instance");
    // The byte 1 announces a GUID, the version of the code that was copied into the caller. The
    // test before writes 0 and no GUID.
    block.Raw("\1").Raw("00000001-0000-0000-0000-000000000000");
    EXPECT_EQ(block.Read(unit->m_linkObj), kNoErr);
    const auto* const ref = static_cast<const KQToKQLinkRef*>(unit->m_linkObj->GetRefs().At(0));
    EXPECT_TRUE(ref->IsInlined());
    // The saved GUID isn't that of the instance in memory, which is how the change is noticed.
    EXPECT_TRUE(ref->CheckForCompileNeededByInlining(ObjectOf(instance)));
}

// -- Script functions

class ScriptLinksTest : public LinkBlocks {
protected:
    // A script function is implemented by the unit with its name and "_code".
    LinkObj* ReadCall(Gexon* unit, const std::string& function, const std::vector<std::string>& searchPaths = {}, LoadState* load = nullptr)
    {
        // For f, this writes the function f at /c/f and its code f_code at /c/f_code, followed by
        // the number of search paths and the paths themselves.
        LinkBlock block;
        block.Begin(KQToQNLinkRef::kType).Name(function, "/c/" + function).Number(1);
        block.FlatName(function + "_code").Path("/c/" + function + "_code").Number(searchPaths.size());
        for (const std::string& path : searchPaths)
            block.Path(path);
        EXPECT_EQ(block.Align(4).Number(0).Read(unit->m_linkObj, load), kNoErr);
        // A new reference is added at the end of the list, so the last one is that just read. Its
        // refee is null if the code wasn't found, although the read itself succeeds.
        LinkRefList& refs = unit->m_linkObj->GetRefs();
        return refs.At(refs.Count() - 1)->GetRefee();
    }
};

TEST_F(ScriptLinksTest, AFunctionIsAsGoodAsItsCode)
{
    Gexon *const code = Unit("f_code"), *const first = Unit("First"), *const second = Unit("Second");
    LinkObj* const function = ReadCall(first, "f");
    ASSERT_TRUE(function);
    // Both callers share one function object, so a change of its state reaches them together.
    EXPECT_EQ(ReadCall(second, "f"), function);
    EXPECT_FALSE(second->m_linkObj->IsBad());
    code->m_persistFlags1 |= kKQBadSubKQLink;
    // The flag is set by hand, so the link object has to be told to compare its state. The change
    // then goes from the code to the function and on to its callers, and the same way back below.
    EXPECT_EQ(code->m_linkObj->TestIfSelfChangedGoodBadState(), kNoErr);
    EXPECT_TRUE(second->m_linkObj->IsBad());
    code->m_persistFlags1 &= ~kKQBadSubKQLink;
    EXPECT_EQ(code->m_linkObj->TestIfSelfChangedGoodBadState(), kNoErr);
    EXPECT_FALSE(second->m_linkObj->IsBad());
}

TEST_F(ScriptLinksTest, WithoutItsCodeThereIsNoFunction)
{
    Gexon* const unit = Unit("Unit");
    LoadState load(unit->m_identity, LoadStateFlags::kNoDialog);
    EXPECT_FALSE(ReadCall(unit, "f", {}, &load));
    // The failed read must not leave a function without code behind, as later calls would find it
    // by its name.
    EXPECT_EQ(LinkObjFindByName(Ident("f"), QuantiqLinkObj::kType), nullptr);
    EXPECT_TRUE(unit->m_linkObj->GetRefs().At(0)->PatchStatusBad());
    // The missing file is that of the code, not of the function, as the code is what has to be
    // loaded.
    EXPECT_TRUE(load.missingFiles.Contains(NameOf("f_code")));
}

// If a called script can't be found, the unit is bad, but it is still loaded.
TEST_F(ScriptLinksTest, ACalledScriptMayBeMissingForGood)
{
    Gexon *const f = Unit("f_code"), *const unit = Unit("Unit");
    // There is no g_code yet, so this reference stays without a refee, and f is marked as bad for
    // it.
    EXPECT_FALSE(ReadCall(f, "g"));
    f->m_persistFlags1 |= kKQBadSubKQLink;
    EXPECT_EQ(f->m_linkObj->TestIfSelfChangedGoodBadState(), kNoErr);
    // The search path ends in g, but no code for g exists there either. The call of f still gets
    // its function, which passes its bad state on to the unit.
    EXPECT_TRUE(ReadCall(unit, "f", {"/moved/g"}));
    EXPECT_TRUE(unit->m_linkObj->IsBad());
}

// The code of f calls g, and that of g calls f. When the code of f was read, g didn't exist yet.
TEST_F(ScriptLinksTest, FindsCalledScriptsThatMoved)
{
    Gexon *const f = Unit("f_code"), *const unit = Unit("Unit");
    LoadState load(unit->m_identity, LoadStateFlags::kNoDialog);
    EXPECT_FALSE(ReadCall(f, "g"));
    f->m_persistFlags1 |= kKQBadSubKQLink;
    EXPECT_EQ(f->m_linkObj->TestIfSelfChangedGoodBadState(), kNoErr);
    Gexon* const g = Unit("g_code");
    // This closes the circle, and the search below has to cope with it.
    EXPECT_TRUE(ReadCall(g, "f"));
    // Reading the call of f also repairs the reference from f's code to g. Of the two paths, the
    // one whose last part is g fits.
    EXPECT_TRUE(ReadCall(unit, "f", {"/moved/other", "/moved/g"}, &load));
    const LinkObj* const found = f->m_linkObj->GetRefs().At(0)->GetRefee();
    ASSERT_TRUE(found);
    // The function has the path from the search, not the /c/g that was saved with the call.
    EXPECT_EQ(found->Identity().CompareFull(Ident("g", "/moved/g")), 0);
    EXPECT_EQ(const_cast<QuantiqLinkObj*>(static_cast<const QuantiqLinkObj*>(found))->GetImplKQLinkObj(), g->m_linkObj);
    // The search paths belong to the reference being read and must be gone afterwards, or they
    // would affect the search for other scripts.
    EXPECT_EQ(load.searchPaths.GetPathArray(), nullptr);
}
