#include "ContextTesting.h"
#include "core/JQExcept.h"
#include "files/manager/FileManager.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/core/StartedTypes.h"
#include "types/kinds/numbers/TDBoolean.h"

namespace {

using testing::HasSubstr;

class Target : public ContextTest {
protected:
    Target() : m_target(*gLocalHost->GetJQTarget()) {}
    JQTarget& m_target;
};

TEST_F(Target, TellsItsNamesAndMachine)
{
    LText text;
    EXPECT_EQ(m_target.Description(&text.h), kNoErr);
    EXPECT_EQ(text.Str(), "RT localhost");
    EXPECT_EQ(m_target.SetShortClassName(PText("")), kNoShortNameErr);
    EXPECT_EQ(m_target.SetURL(PText("")), kNoErr);
    RTLocalTarget same(m_target.ClassName(), PText("LocalHost"), nullptr), other(m_target.ClassName(), PText("rig"), nullptr);
    EXPECT_TRUE(m_target == same);
    EXPECT_EQ(m_target.IsAMatch(&other), 1);
    EXPECT_EQ(m_target.OSName(), GetDefOpSystemInfo()->Name());
    EXPECT_GE(m_target.NumCoresPerPackage(), 1u);
    for (uint32_t level : {0, 4})
        EXPECT_EQ(m_target.DataCacheSize(level), 0u);
    EXPECT_THROW(m_target.Init(), JQExcept);
}

TEST_F(Target, RunsItsCommands)
{
    StartedTypes types;
    JqVariant* out = nullptr;
    EXPECT_EQ(m_target.CallCommand(LText("getmeminfo").h, nullptr, &out), kNoSuchCommandErr);
    EXPECT_EQ(m_target.CallCommand(LText("SetCPUMonitoring").h, nullptr, &out), kArgErr);
    JqVariant on;
    const uint8_t truth = 1;
    EXPECT_EQ(on.SetContents(&truth, GetBoolTD()), kNoErr);
    EXPECT_EQ(m_target.CallCommand(LText("SetCPUMonitoring").h, &on, nullptr), kNoErr);
    EXPECT_EQ(m_target.CallCommand(LText("GetCPUUsage").h, nullptr, &out), kNoErr);
    double idle = -1, normal = -1;
    EXPECT_EQ(JqVariantCStrGetDoubleAttr(&out, "usageIdle", &idle), kNoErr);
    EXPECT_EQ(JqVariantCStrGetDoubleAttr(&out, "usageNormal", &normal), kNoErr);
    EXPECT_DOUBLE_EQ(idle + normal, 100);
    EXPECT_EQ(m_target.CallCommand(LText("GetMemInfo").h, nullptr, &out), kNoErr);
    uint32_t total = 0, largest = 0;
    EXPECT_EQ(JqVariantCStrGetUI32Attr(&out, "memTotal", &total), kNoErr);
    EXPECT_EQ(JqVariantCStrGetUI32Attr(&out, "memContiguous", &largest), kNoErr);
    EXPECT_GE(total, largest);
    JqVariantDestroy(out);
}

TEST_F(Target, BelongsToOneNodeOfItsName)
{
    auto make = [&](const char* url) { return std::make_unique<RTLocalTarget>(m_target.ClassName(), PText(url), nullptr); };
    CompNode* again = CompNode::Create(gDefaultJQSystem, gLocalHost->Name(), make("LOCALHOST"), nullptr);
    EXPECT_EQ(again, gLocalHost);
    CompNode* other = CompNode::Create(gDefaultJQSystem, gLocalHost->Name(), make("rig"), nullptr);
    EXPECT_NE(other, gLocalHost);
    EXPECT_THROW(other->AddedTo(gDefaultJQSystem), JQExcept);
    EXPECT_THROW(CompNode::Create(gDefaultJQSystem, PText(""), make("rig"), nullptr), JQExcept);
    CompNode* const gone = other;
    ReleaseCompNode(&other);
    EXPECT_FALSE(IsValidCompNode(gone));
    ReleaseCompNode(&again);
    EXPECT_TRUE(IsValidCompNode(gLocalHost));
}

TEST_F(Target, SystemsHoldEachOther)
{
    MgErr err = -1;
    JQSystem* top = OpenJQSystem(PText("Plant"), true, &err);
    EXPECT_EQ(err, kNoErr);
    JQSystem* second = OpenJQSystem(PText("Plant"), false, &err);
    EXPECT_NE(top, second);
    EXPECT_EQ(OpenJQSystem(PText("Plant"), true, &err), top);
    EXPECT_EQ(err, kNoErr);
    top->Add(second);
    EXPECT_THROW(top->Add(top), JQExcept);
    EXPECT_EQ(top->FindJQSystem(PText("Plant")), second);
    EXPECT_EQ(top->ReleaseRef(), 2);
    JQSystem* const held = top;
    ReleaseJQSystemRef(&top);
    EXPECT_TRUE(IsListedJQSystem(held)) << "the parent was deleted while its child holds it";
    ReleaseJQSystemRef(&second);
    EXPECT_FALSE(IsListedJQSystem(held));
}

PathRef At(const std::string& text) { return PathRef(text, PathRef::kStringUnix); }

TEST_F(Target, ChainsLeadToTheFirstFolderThatExists)
{
    const PathRef here = At("/c/here"), there = At("/c/there"), top = At("/c/top");
    EXPECT_EQ(FNewDirAndParents(&top), kNoErr);
    auto chain = [](const PathRef& folder) { return JQTargetDirChain(&folder, std::make_unique<LibDirChain>(&folder), nullptr); };
    JQTargetDirChain low = chain(here), middle = chain(there), high = chain(top);
    EXPECT_EQ(low.FirstAvailTargetLibChain(), nullptr);
    EXPECT_EQ(middle.SetParentChain(&high), kNoErr);
    EXPECT_EQ(low.SetParentChain(&middle), kNoErr);
    EXPECT_EQ(low.FirstAvailTargetLibChain(), high.TargetLibChain());
    EXPECT_EQ(low.TargetLibChain()->GetParentChain(), high.TargetLibChain());
    EXPECT_TRUE(high.TargetLibChain()->IsRoot());
    EXPECT_EQ(high.SetParentChain(&low), kFailureErr);
    JQTargetDirChain twin = chain(top);
    EXPECT_EQ(twin.SetParentChain(&low), kFailureErr) << "a folder became its own ancestor";
    EXPECT_EQ(low.ResolvePseudoPath(nullptr), kMemErr);
}

TEST_F(Target, OtherMachinesAreDescribedBySettings)
{
    PutPrefs("[jqrt]\nCPU=12\nOSName=\"Oven\"\n");
    const PathRef folder = At("/c/oven");
    JQTargetDirChain described(&folder, nullptr, GetConfigManager()), plain(&folder, nullptr, nullptr);
    const auto oven = NewDirChainTargetPlatformInfo(&described, 25, 3), other = NewDirChainTargetPlatformInfo(&plain, 25, 3);
    EXPECT_EQ(oven->CPU_Info().Arch(), 12);
    EXPECT_EQ(oven->CPU_Info().ArchStr(), "Custom");
    EXPECT_EQ(oven->OS_Info().Name(), "Oven");
    EXPECT_EQ(other->CPU_Info().ArchStr(), GetCPUArchName(kCPUX86));
    EXPECT_EQ(other->OS_Info().OS(), 25);
    EXPECT_EQ(other->OS_Info().Name(), "Custom");
}

struct TargetsDirCase { const char* setting; MgErr err; const char* folder; };

TEST_F(Target, TheFolderOfTargetsCanBeSet)
{
    const TargetsDirCase cases[] = {{"", 0, "/c/fq-rt/Targets"}, {"JQTargets=mine\n", 0, "/c/fq-rt/mine"}, {"JQTargets=/c/all\n", 0, "/c/all"}};
    for (const TargetsDirCase& c : cases) {
        PutPrefs(std::string("[jqrt]\n") + c.setting);
        EXPECT_EQ(InitTargetDir(), c.err) << c.setting;
        ASSERT_TRUE(gTargetsDir);
        EXPECT_EQ(gTargetsDir->ToString(PathRef::kStringUnix), c.folder);
    }
    UninitTargetDir();
}

// If the settings can't be read, the engine starts with the default ones.
TEST_F(Target, TheFolderOfTargetsIsKnownWithoutReadableSettings)
{
    std::filesystem::remove(PrefFile());
    std::filesystem::create_directory(PrefFile());
    EXPECT_EQ(InitTargetDir(), kNoErr);
    ASSERT_TRUE(gTargetsDir);
    EXPECT_EQ(gTargetsDir->ToString(PathRef::kStringUnix), "/c/fq-rt/Targets");
    UninitTargetDir();
    std::filesystem::remove(PrefFile());
}

TEST_F(Target, ABindingIsClonedAsNew)
{
    LocalHostBinding binding(GetConfigManager());
    EXPECT_EQ(binding.SetJQContextOnLineState(0), 1);
    auto clone = binding.Clone();
    EXPECT_EQ(clone->GetJQContextOnLineState(), 1);
    EXPECT_EQ(clone->GetCfgAccess(), GetConfigManager());
    EXPECT_EQ(clone->GetTargetAppCfgAccess(), clone->GetTargetAppCfgAccess());
}

}  // namespace
