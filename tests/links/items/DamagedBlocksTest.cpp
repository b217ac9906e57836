/*
 * Reads blocks with randomly changed bytes, to show that damage leads to an error or to odd
 * references, but not to a crash. One good block with eleven kinds of references is changed, read
 * into a unit and restored, a thousand times.
 */
#include "links/items/LinkBlock.h"
#include "types/core/TDHooks.h"
#include <random>

constexpr char kGuidInBlocks[] = "01020304-0506-0708-090a-0b0c0d0e0f10";

// The caller owns the returned handle.
static UHandle BlockOfAllKinds()
{
    LinkBlock block;
    const auto item = [&](const char(&kind)[5], const char* name) -> LinkBlock& { return block.Begin(MakeQuadChar(kind)).Name(name, "/c/a"); };
    const auto call = [&](const char(&kind)[5], const char* name) -> LinkBlock& { return block.Begin(MakeQuadChar(kind)).TypedName(name, "/c/a"); };
    item("KQHQ", "Hexlet").Zeros(12);
    item("EiVr", "Item").Text("a").Text("").Text("{" + std::string(kGuidInBlocks) + "}").Text("eio").Zeros(1);
    item("KQFl", "data.txt").Text("link").Align(4).Number(5);
    item("V2CC", "DEBUG").Text("link").Text("on").Zeros(1);
    item("V2LD", "Lib:Item").Text("link").Number(kNewestFile).Zeros(2 + 4 + 1);
    item("IVGV", "Generic").Raw(kGuidInBlocks);
    item("KQQN", "f").Number(1).FlatName("Callee").Path("/c/a").Number(1).Path("/c/g").Align(4).Number(0);
    block.Begin(MakeQuadChar("HOXF")).Number(1).Path("/c/a").Align(4).Number(2).Number(8).Number(16);
    call("VTVN", "Callee").Text("link").Raw(kGuidInBlocks);
    call("KQGV", "Generic").Raw(kGuidInBlocks);
    call("KQIV", "Generic").FlatName("Callee").Path("/c/a").Zeros(1);
    return block.Finish();
}

// With --gtest_shuffle, each repetition has other damage.
TEST_F(LinkBlocks, SurviveAnyDamage)
{
    const AutoDSHandle<UHandle> block(BlockOfAllKinds());
    const std::vector<uint8_t> good(*block.Get(), *block.Get() + DSGetHandleSize(block));
    // Older versions may ask this hook for a type. It sets an error and returns an empty type, so
    // reading ends there.
    SetReadOldTDProc([](JQDataReader* reader) { return reader->SetError(kNotSupportedErr), TDR(); });
    Unit("Callee");
    // The block has to be readable before it is damaged, or later rounds would fail early and test
    // little.
    ASSERT_EQ(LinkBlock::Read(block, kNewestFile, Unit("Unit")->m_linkObj), kNoErr);
    std::mt19937 random(19 + testing::UnitTest::GetInstance()->random_seed());
    // The newest version is listed twice, so it gets a third of the reads.
    constexpr uint32_t kVersions[] = {kNewestFile, kNewestFile, 0x09002163, 0x08506018, 0x08006098, 0x08002184};
    for (int i = 0; i < 1000; i++) {
        // Up to three bytes change. A quarter of them become 0xFF, which makes counts and lengths
        // very large or negative.
        for (int changes = random() % 4; changes > 0; changes--)
            (*block.Get())[random() % good.size()] = uint8_t(random() % 4 ? random() : 0xFF);
        (void)LinkBlock::Read(block, kVersions[random() % std::size(kVersions)], Unit("Unit")->m_linkObj);
        // Removing the unit also tests cleaning up after a read that stopped halfway.
        EXPECT_EQ(Unit("Unit")->m_linkObj->RemoveNoRecurse(), kNoErr);
        // Without this, the damage would add up, and soon no block would get past its beginning.
        std::copy(good.begin(), good.end(), *block.Get());
    }
    SetReadOldTDProc(nullptr);
}
