// References of all kinds and their objects are made and removed in random order, while other threads release identities and watchers.
#include "linker/TestMainLoop.h"
#include "links/items/LinkBlock.h"
#include "links/items/OneValueLibrary.h"
#include "support/Each.h"
#include "support/EngineThread.h"
#include "support/TempRoot.h"
#include <fstream>
#include <random>

namespace {

// The two differ in their first eight digits, so references to one name can ask for different
// versions. 37 is the 36 characters and the final zero.
constexpr char kGuids[][37] = {"01020304-0506-0708-090a-0b0c0d0e0f10", "ffffffff-0506-0708-090a-0b0c0d0e0f10"};

// Supplies the random steps: ReadSome adds references to a unit, and the two Change methods remove
// or redirect references and rename or remove objects. The few names meet again and again, so new
// references often find objects that earlier steps have left or changed.
class AnyOrderTest : public LinkBlocks {
protected:
    AnyOrderTest()
    {
        // ReadSome also asks for c.txt, which isn't created, so missing files occur too.
        for (const char* name : {"a.txt", "b.txt"})
            std::ofstream(m_root.HostPath() / name) << "text";
    }
    // The bound must not be 0, as the remainder would divide by it. Callers check for empty lists
    // first.
    uint32_t Random(uint32_t below) { return m_random() % below; }
    std::string Pick(std::initializer_list<const char*> names) { return *(names.begin() + Random(names.size())); }
    // The units f_code and g_code implement the scripts f and g, whose references need them.
    Gexon* AnyUnit() { return Unit(Pick({"A", "B", "C", "f_code", "g_code"})); }

    // Some of the names, with and without a library, mean the same object.
    void ReadSome(Gexon* unit)
    {
        LinkBlock block;
        const auto item = [&](const char(&kind)[5], const std::string& name) -> LinkBlock& { return block.Begin(MakeQuadChar(kind)).Name(name); };
        const std::string link = Pick({"x", "y"}), script = Pick({"f", "g", "L:f"}), file = Pick({"a.txt", "b.txt", "c.txt"});
        block.Begin(MakeQuadChar("KQFl")).Name(file, "/" + file).Text(link).Align(4).Number(5);
        item("V2CC", Pick({"S", "L:S", "M:S"})).Text(link).Text("on").Zeros(1);
        item("V2LD", Pick({"I", "L:I", "M:I"})).Text(link).Number(kNewestFile).Zeros(2 + 4 + 1);
        // The last letter of the script gives the name of its code: both f and L:f lead to f_code.
        item("KQQN", script).Number(1).FlatName(script.substr(script.size() - 1) + "_code").Path("").Number(1).Path("/m/g").Align(4).Number(0);
        block.Begin(MakeQuadChar("VTVN")).TypedName(Pick({"A", "B", "C"})).Text(link).Raw(kGuids[Random(2)]);
        block.Begin(MakeQuadChar("KQGV")).TypedName(Pick({"G", "L:G"})).Raw(kGuids[Random(2)]);
        EXPECT_EQ(block.Read(unit->m_linkObj), kNoErr);
        LoadState load(unit->m_identity, LoadStateFlags::kNoDialog);
        // Refees that can't be found are no error here, as the names are picked without regard to
        // what exists.
        EXPECT_EQ(unit->m_linkObj->LoadRefees(&load, true, 0), kNoErr);
    }

    void ChangeSomeRef(LinkRefList& refs)
    {
        if (!refs.Count())
            return;
        LinkRef* const ref = refs.At(Random(refs.Count()));
        switch (Random(3)) {
        case 0: EXPECT_EQ(ref->RemoveRecurse(), kNoErr); break;
        case 1: EXPECT_EQ(ref->RemoveNoRecurse(), kNoErr); break;
        default: EXPECT_EQ(ref->ChangeRefee(nullptr), kNoErr);
        }
    }

    // Units aren't renamed here, as their names belong to more than the link object.
    void ChangeSomeObject()
    {
        const std::vector<LinkObjWatcher> objects = WatchLinkObjs(kLinkBaseType);
        // An empty list must not reach Random, as its size would be the bound.
        LinkObj* const object = objects.empty() ? nullptr : objects[Random(objects.size())].Get();
        // The other threads watch this object until the end, so it is neither renamed nor removed.
        if (!object || object->Identity().FileName() == "Stays")
            return;
        // Units are removed, while other objects are renamed half of the time. For example, L:S
        // may become M:S or plain S, and its references are treated in one of three ways.
        if (!object->InheritsFrom(kAnyKQLinkObjType) && Random(2))
            EXPECT_EQ(object->UpdateName(Ident(Pick({"L:", "M:", ""}) + object->Identity().FileName()), LinkObj::ReferAction(Random(3))), kNoErr);
        else
            EXPECT_EQ(object->RemoveNoRecurse(), kNoErr);
    }

    // Members are destroyed in reverse order, so the folder outlives the library and the loop.
    TempRoot m_root;
    OneValueLibrary m_library;
    MainLoop m_loop;

private:
    // Without shuffling, random_seed() is 0 and the seed is 77, so the main thread picks the same
    // numbers in each run.
    std::mt19937 m_random{uint32_t(77 + testing::UnitTest::GetInstance()->random_seed())};
};

}  // namespace

// With --gtest_shuffle, each repetition has another order.
TEST_F(AnyOrderTest, LeavesTheGraphWhole)
{
    std::atomic<bool> ended{false};
    LinkObj* const stays = Unit("Stays")->m_linkObj;
    const auto drop = [&] {
        while (!ended) {
            const LinkObjWatcher watcher(stays);
            for (const char* name : {"S", "L:S", "f", "a.txt"})
                (void)LinkIdentity(Ident(name));
        }
    };
    // Both threads use ended and stays of this function, so it must not return before they are
    // joined. An ASSERT in the loop below could do that, and so it has none.
    EngineThread first(drop), second(drop);
    for (int i = 0; i < 400 / kEach; i++) {
        ReadSome(AnyUnit());
        // There are 0 to 3 changes. Two of three concern a reference, the others an object.
        for (uint32_t changes = Random(4); changes > 0; changes--)
            Random(3) ? ChangeSomeRef(AnyUnit()->m_linkObj->GetRefs()) : ChangeSomeObject();
        m_library.Set(i % 2);
        // Removals may post work for later, which runs here, before the next references are read.
        m_loop.Run();
    }
    // The threads run until this is set, so joining them first would wait forever.
    ended = true;
    first.Join(), second.Join();
    // Both directions of the graph have to agree: whoever is listed as referring to an object must
    // have it as refee.
    for (const LinkObjWatcher& object : WatchLinkObjs(kLinkBaseType))
        for (LinkRef* ref : object.Get()->GetRefdBy())
            EXPECT_EQ(ref->GetRefee(), object.Get());
}
