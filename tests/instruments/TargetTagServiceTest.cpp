#include "instruments/TargetTagService.h"
#include "context/ContextTesting.h"
#include "instruments/TagRequests.h"
#include "objects/RefObject.h"
#include "support/Texts.h"
#include "text/strings/LString.h"
#include "types/core/StartedTypes.h"

namespace {

// Counts its calls, and provides one name.
class Names : public NameProvider {
public:
    MgErr GetIOControlNames(uint32_t appRef, const uint8_t*, _LStrArray*** names, JqVariantArray***, const JqVariant* filter, int32_t, void*) override
    {
        filtered = filter;
        if (appRef != 7 || LStrArrayResize(names, 1))
            return 42;
        return LStrFromPtr(&(**names)->elements[0], 5, "first");
    }
    MgErr GetIOControlAttributes(uint32_t, const uint8_t*, LStr**, _LStrArray***, const JqVariant*, void*) override { return 42; }
    void AddRef() override { references++; }
    void ReleaseRef() override { references--; }
    void ReleasingAppRef(uint32_t appRef, const uint8_t* tagClass, void*) override
    {
        left += std::string(tagClass + 1, tagClass + 1 + tagClass[0]) + std::to_string(appRef) + " ";
    }
    int references = 0;
    bool filtered = false;
    std::string left;
};

struct AppServer : IAppServerExec {
    JQContext* GetContextFromAppRef(uint32_t appRef) override { return appRef == 7 ? m_context : nullptr; }
    ThisApp* CreateThisApp(JQContext&) override { return reinterpret_cast<ThisApp*>(this); }
    uint32_t GetSelfRef(ThisApp*) override { return 7; }
    JQContext* m_context = nullptr;
};

// Has to be made before the target.
struct WithTagServices {
    WithTagServices() { gNewTargetTagService = NewTargetTagService; }
    ~WithTagServices() { gNewTargetTagService = nullptr; }
};

class TargetTags : WithTagServices, public ContextTest {
protected:
    TargetTags()
    {
        m_context = Open("one");
        m_server.m_context = m_context;
    }
    ~TargetTags() override { CloseJQContextObj(&m_context); }

    StartedTypes m_types;
    Provided<IAppServerExec, AppServer> m_server;
    JQContext* m_context;
};

TEST_F(TargetTags, KeepOneProviderForEachClassAndApplication)
{
    TargetTagService service;
    Names one, two;
    const PText pumps("Pumps");
    service.RegisterNameProvider(7, pumps, &one, false);
    service.RegisterNameProvider(7, pumps, &two, false);
    service.RegisterNameProvider(8, pumps, &two, false);
    service.RegisterNameProvider(7, nullptr, &one, false);
    EXPECT_EQ(service.FindNameProvider(7, pumps, false), &one);
    EXPECT_EQ(service.FindNameProvider(7, PText(""), false), &one);
    EXPECT_EQ(service.FindNameProvider(8, PText("pumps"), false), nullptr);
    service.RegisterNameProvider(7, pumps, &two, true);
    EXPECT_EQ(service.FindNameProvider(7, pumps, false), &two);
    EXPECT_EQ(one.references, 1);

    service.RemoveContext(7);
    EXPECT_EQ(one.left, "7 ");
    EXPECT_EQ(two.left, "Pumps7 ");
    EXPECT_EQ(two.references, 1);
    service.RemoveContext(8);
    EXPECT_EQ(two.references, 0);
}

TEST_F(TargetTags, AnswerForClassesThatNobodyServes)
{
    TargetTagService service;
    const PText none("None");
    EXPECT_EQ(service.GetIOControlNames(7, none, nullptr, nullptr, nullptr, 0, nullptr), 8);
    EXPECT_EQ(service.GetIOControlAttributes(7, none, nullptr, nullptr, nullptr, nullptr), 1);
    EXPECT_EQ(service.HandleIOControlMenuItem(7, nullptr, 0, none, nullptr, nullptr, 0, 0), 0);
    EXPECT_EQ(service.DoAction(7, nullptr, 0, none, nullptr, 0, nullptr, nullptr), 8);
}

TEST_F(TargetTags, FindTheProviderWhenAClassIsAskedForFirst)
{
    TargetTagService* const service = TagServiceOfContext(m_context);
    ASSERT_TRUE(service);
    EXPECT_EQ(service->FindNameProvider(7, PText("VISA"), false), nullptr);
    EXPECT_EQ(service->FindNameProvider(7, PText("VISA"), true), SearchNameProvider(7, PText("VISAOpenSessions")));
    EXPECT_TRUE(service->FindNameProvider(7, PText("VISA"), false));
    // The choice is kept in the application's own target, not in this one.
    TargetTagService other;
    (void)m_lines.Take();
    EXPECT_EQ(other.FindNameProvider(7, PText("VISA"), true), nullptr);
    EXPECT_EQ(m_lines.Take(), (std::vector<DebugLine>{{kDWarnInternal, "Lost Interface Entry"}}));
}

TEST_F(TargetTags, KnowTheMachinesBehindAliases)
{
    struct Rigs : Names {
        MgErr GetIOControlAttributes(uint32_t, const uint8_t*, LStr** name, _LStrArray*** attributes, const JqVariant*, void*) override
        {
            if (LHStrLen(name) != 3)
                return kArgErr;
            const MgErr err = LStrArrayResize(attributes, 1);
            return err ? err : LStrFromPtr(&(**attributes)->elements[0], 8, "10.0.0.7");
        }
    } rigs;
    ASSERT_EQ(RegisterNameProviderForAppRef(7, PText("MachineAlias"), &rigs), kNoErr);
    LText known("rig"), unknown("nowhere"), machine;
    EXPECT_EQ(ResolveMachineAliasProgrammatic(7, known.h, &machine.h), kNoErr);
    EXPECT_EQ(machine.Str(), "10.0.0.7");
    EXPECT_EQ(ResolveMachineAlias(m_context, unknown.h, &machine.h), kArgErr);
    EXPECT_EQ(machine.Str(), "nowhere");
    EXPECT_EQ(ResolveMachineAliasProgrammatic(8, known.h, &machine.h), kArgErr);
    TagServiceOfContext(m_context)->RemoveContext(7);
}

TEST_F(TargetTags, ListNamesForApplications)
{
    Names pumps;
    ASSERT_EQ(RegisterNameProviderForAppRef(7, PText("Pumps"), &pumps), kNoErr);
    EXPECT_EQ(RegisterNameProviderForAppRef(8, PText("Pumps"), &pumps), kNoErr);  // there is no such application, so nothing is kept
    EXPECT_EQ(pumps.references, 1);
    _LStrArray** names = nullptr;
    const LText tagClass("Pumps"), server("host"), none("None");
    EXPECT_EQ(AppGetIOControlNames(m_context, tagClass.h, nullptr, &names), kNoErr);
    EXPECT_FALSE(pumps.filtered);
    EXPECT_EQ(AppGetIOControlNames(m_context, tagClass.h, server.h, &names), kNoErr);
    EXPECT_TRUE(pumps.filtered);
    ASSERT_EQ((*names)->count, 1);
    EXPECT_EQ(AppGetIOControlNames(m_context, none.h, nullptr, &names), 1);
    EXPECT_EQ(names, nullptr);
    EXPECT_EQ(AppGetIOControlAttributes(m_context, tagClass.h, nullptr, nullptr, &names), 42);
    TagServiceOfContext(m_context)->RemoveContext(7);
    EXPECT_EQ(pumps.left, "Pumps7 ");
}

}  // namespace
