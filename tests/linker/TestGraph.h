// Simple link objects and references, and a link table that holds them.
#pragma once
#include "context/JQContext.h"
#include "linker/close/CloseOperation.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include "linker/graph/RealLinkObj.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include <gmock/gmock.h>

inline PathRef UnixPath(const std::string& text) { return PathRef(text, PathRef::kStringUnix); }

inline QualifiedName NameOf(const std::string& text)
{
    QualifiedName name;
    EXPECT_EQ(name.FromString(text), kNoErr);
    return name;
}

// An empty path text stands for no path and gives a default PathRef. Without a context the
// identity belongs to none, so it doesn't equal one of the same name that has a context.
inline LinkIdentity Ident(const std::string& name, const std::string& path = "", JQContext* context = nullptr)
{
    const PathRef itsPath = path.empty() ? PathRef() : UnixPath(path);
    return LinkIdentity(NameOf(name), context, &itsPath);
}

constexpr QuadChar kTestObj = MakeQuadChar("Test");
constexpr QuadChar kTestRef = MakeQuadChar("TRef");

// A link object that has nothing but its identity and a switch that makes it bad. It counts its
// living instances, so a test can tell that objects were really deleted and not just taken out of
// the link table.
class TestObj : public RealLinkObj {
public:
    explicit TestObj(const LinkIdentity& identity) : RealLinkObj(identity, 1) { s_count++; }
    ~TestObj() override { s_count--; }

    // Creates the object and completes it, which is the step that binds references already waiting
    // for its name. A load, if given, adds its name replacements and its cancel flag to that
    // binding. The caller doesn't delete the result; it goes through Purge or one of the Remove
    // methods.
    static TestObj* Make(const LinkIdentity& identity, LoadState* load = nullptr)
    {
        auto* object = new TestObj(identity);
        EXPECT_EQ(CompleteCreation(object, load), kNoErr);
        return object;
    }
    static TestObj* Make(const std::string& name) { return Make(Ident(name)); }
    static int32_t Count() { return s_count; }

    bool InheritsFrom(QuadChar type) const override { return type == kTestObj || RealLinkObj::InheritsFrom(type); }
    QuadChar GetType() const override { return kTestObj; }
    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType, JQLibrary**, const LinkIdentity**) override { return kInNoLibrary; }
    bool ShouldMarkForDownload() override { return true; }

    // The base is called for what it does to the set and the flag, and its result is dropped:
    // whether the object itself is bad depends on broken alone.
    int32_t SetSelfErrorsCORE(LinkObjSet* objects, bool* secondary) const override
    {
        RealLinkObj::SetSelfErrorsCORE(objects, secondary);
        return broken;
    }
    // After the base has taken note, the change is passed on to the references that lead here, so
    // that badness climbs from a refee to its callers and on to theirs.
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override
    {
        MgErr err = RealLinkObj::TellRefersThatSubObjStateChanged(subObj, state);
        return err ? err : TellRefersThroughRefdBy(subObj, state);
    }
    // The flag has to be set first, because the call after it judges the present state and tells
    // the callers if it changed.
    void Break(bool now)
    {
        broken = now;
        EXPECT_EQ(TestIfSelfChangedGoodBadState(), kNoErr);
    }

    bool broken = false;

private:
    static inline int32_t s_count = 0;
};

// A reference that keeps its refee in a plain pointer. Its public fields make single steps fail or
// consent, and its counters record how often it was told of a change or asked to load.
class TestRef : public LinkRef {
public:
    TestRef(const LinkIdentity& identity, LinkObj* refer) : LinkRef(identity, refer) {}

    static TestRef* Make(LinkObj* refer, const LinkIdentity& identity, LoadState* load = nullptr)
    {
        auto* ref = new TestRef(identity, refer);
        EXPECT_EQ(CompleteCreation(ref, load, false), kNoErr);
        return ref;
    }
    static TestRef* Make(LinkObj* refer, const std::string& name) { return Make(refer, Ident(name)); }

    bool InheritsFrom(QuadChar type) const override { return type == kTestRef || LinkRef::InheritsFrom(type); }
    QuadChar GetType() const override { return kTestRef; }
    QuadChar GetRefeeType() const override { return kTestObj; }
    LinkObj* GetRefee() const override { return refee; }
    // The comma operator counts the call first and then returns changedErr.
    MgErr RefeeChanged() override { return timesTold++, changedErr; }
    // With consent, the refee may be closed while the caller stays, and it isn't taken along when
    // the caller is closed.
    bool ConsentsToPurgeRefee() const override { return consents; }
    bool IsDependencyForDownload() const override { return true; }

    MgErr PatchCore(LinkObj* newRefee) override
    {
        // Fails before anything has changed, so the reference still leads to its old refee.
        if (patchErr)
            return patchErr;
        // The pointer follows only after the base has succeeded, so the two can't disagree about
        // the refee.
        const MgErr err = LinkRef::PatchCore(newRefee);
        if (!err)
            refee = newRefee;
        return err;
    }
    MgErr LoadRefeeInternal(LoadState* load) override
    {
        loads++;
        // The flags are copied during the load, because afterwards the caller may find them
        // restored.
        flagsInLoad = load->flags;
        // The refee is only created here, under the reference's present name. Binding it to this
        // reference is left to the object's own completion.
        if (makesRefee)
            TestObj::Make(Identity(), load);
        return loadErr;
    }

    LinkObj* refee = nullptr;
    bool consents = false;
    bool makesRefee = false;
    MgErr patchErr = kNoErr;
    MgErr loadErr = kNoErr;
    MgErr changedErr = kNoErr;
    int32_t timesTold = 0;
    int32_t loads = 0;
    LoadStateFlags flagsInLoad;
};

// A context that was never opened: it has no name and no flags, only zeros.
class TestContext {
public:
    // Each instance has its own address, which is what tells two contexts apart. The pointer is
    // valid only as long as the instance lives.
    operator JQContext*() { return reinterpret_cast<JQContext*>(m_memory); }

private:
    alignas(JQContext) uint8_t m_memory[sizeof(JQContext)] = {};
};

class LinkGraphTest : public testing::Test {
protected:
    LinkGraphTest() { InitLinker(); }
    // Removes what a test left behind. Removing one object can delete others on the list, so
    // watchers are used: they give null for an object that has gone. The count is checked before
    // the linker shuts down, so an object that can't be reached any more is noticed.
    ~LinkGraphTest() override
    {
        for (const LinkObjWatcher& object : WatchLinkObjs(kLinkBaseType))
            if (object.Get())
                (void)object.Get()->RemoveNoRecurse();
        EXPECT_EQ(TestObj::Count(), 0);
        UninitLinker();
    }

    // As a member it is built before the constructor's body starts the linker, and destroyed after
    // the destructor's body has ended it.
    SettingsServices m_services;
};
