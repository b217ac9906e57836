/*
 * Checks the list of observers that a unit keeps for its panel: at most one local observer, remote
 * ones for clients, and which of them has control. The remote fake counts its deletion, which
 * shows that the list disposes of what was added to it.
 */
#include "panels/viewers/FPObserver.h"
#include "context/ContextTesting.h"
#include "panels/RemotePanelInterface.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "types/kinds/TestDatum.h"
#include "units/KQFactory.h"
#include "units/Gexon.h"
#include <numeric>

namespace {

class RemoteFake final : public FPObserver {
public:
    explicit RemoteFake(int* deleted) : m_deleted(deleted) {}
    bool IsRemotePanelObserver() const override { return true; }
    MgErr GiveupControlRight() override { return kNoErr; }
    void DeleteSelf() override { ++*m_deleted, delete this; }

private:
    int* const m_deleted;
};

class PanelBehavior final : public TestBehavior {
public:
    using TestBehavior::TestBehavior;
    FPObserver* GenerateLocalFPObserver(Gexon*) override { return GetRemotePanelInterface()->NewLocalFPObserver(false); }
};

class FPObservers : public ContextTest {
protected:
    FPObservers() : m_context(Open("Panels")) { EXPECT_EQ(m_context->SetTargetExecBehavior(new PanelBehavior(&m_log), 0), kNoErr); }
    // The unit goes before its context, and what is still posted by then is run last.
    ~FPObservers() override { m_unit.reset(), CloseJQContextObj(&m_context), m_main.RunPosted(); }

    std::vector<std::string> m_log;
    AlignedTypes m_types;
    JQContext* m_context;
    // Its initializer uses m_context, which therefore must stay declared before it.
    std::unique_ptr<Gexon> m_unit{
        CreateKQOfKind(kStandardKQ, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Unit"), m_context, nullptr), nullptr)};
};

}  // namespace

TEST_F(FPObservers, GivesUnitsThatRunAPanelOfTheirOwn)
{
    FPObserver* observer = nullptr;
    m_unit->m_execution.execState = kKQIdle;
    // An idle unit needs no panel of its own: the call succeeds and leaves observer null.
    EXPECT_EQ(EnsureLocalFPObserver(m_unit.get(), &observer), kNoErr);
    EXPECT_EQ(observer, nullptr);

    m_unit->m_execution.execState = kKQActive;
    EXPECT_EQ(EnsureLocalFPObserver(m_unit.get(), &observer), kNoErr);
    ASSERT_TRUE(observer);
    EXPECT_EQ(observer->GetStatus(), FPObserver::kControls);
    EXPECT_EQ(EnsureLocalFPObserver(m_unit.get(), nullptr), kNoErr);
    EXPECT_EQ(GetLocalFPObserver(m_unit.get()), observer) << "the existing observer was replaced";

    int deleted = 0;
    auto* const client = new RemoteFake(&deleted);
    AddFPObserver(m_unit.get(), client);
    // The client has control before the local observer is made again, so the new one must find it
    // taken.
    client->SetFPObserverStatus(FPObserver::kTookControl);
    RemoveLocalFPObserver(m_unit.get());
    EXPECT_EQ(GetLocalFPObserver(m_unit.get()), nullptr);
    EXPECT_EQ(EnsureLocalFPObserver(m_unit.get(), &observer), kNoErr);
    EXPECT_FALSE(observer->HasControl()) << "the observer took control from the client";
    EXPECT_EQ(FindControllingFPObserver(m_unit.get()), client);
    GetRemotePanelInterface()->DeleteAllFPObservers(m_unit.get());
    EXPECT_EQ(deleted, 1);
    EXPECT_EQ(m_unit->m_fpObservers, nullptr);
}

TEST_F(FPObservers, AreAllToldWhoeverGoesMeanwhile)
{
    constexpr uint32_t kViewers = 40;
    std::vector<FPObserver*> viewers;
    for (uint32_t i = 0; i < kViewers; i++)
        AddFPObserver(m_unit.get(), viewers.emplace_back(new RemoteFPObserver({i, 0, 0, false})));
    std::vector<uint32_t> told, expected(kViewers);
    ForEachViewer(m_unit.get(), [&](const PanelViewer& viewer) {
        told.push_back(viewer.connection);
        // Each viewer is removed while the list is being walked, so the walk must not go on from
        // an observer that is gone.
        RemoveFPObserver(m_unit.get(), viewers[viewer.connection]);
    });
    // Filled from the back, expected runs from 39 down to 0, as the viewer added last is told
    // first.
    std::iota(expected.rbegin(), expected.rend(), 0);
    EXPECT_EQ(told, expected);
}

TEST_F(FPObservers, HasOneLocalPanel)
{
    auto *first = new LocalFPObserver, *second = new LocalFPObserver;
    SetLocalFPObserver(m_unit.get(), first);
    // Setting the same observer again must neither delete it nor list it twice.
    SetLocalFPObserver(m_unit.get(), first);
    first->AcceptControlRight(true);
    EXPECT_EQ(FindControllingFPObserver(m_unit.get()), first);
    EXPECT_EQ(first->GiveupControlRight(), kNoErr);
    EXPECT_EQ(FindControllingFPObserver(m_unit.get()), nullptr);
    SetLocalFPObserver(m_unit.get(), second);
    EXPECT_EQ(GetLocalFPObserver(m_unit.get()), second);
    RemoveLocalFPObserver(m_unit.get());
    // The list is empty after one removal, so first was taken out when second replaced it.
    EXPECT_EQ(m_unit->m_fpObservers, nullptr);
}
