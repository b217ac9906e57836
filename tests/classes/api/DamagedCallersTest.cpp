// Units' files with damaged references to methods of classes: the engine refuses them, or makes references that lead nowhere.
#include "classes/api/ClassMembersTesting.h"
#include "types/core/saved/TMTypeList.h"
#include <random>

// Round 0 reads undamaged data, and the other 99 rounds change one to three bytes of it. A single
// round may end either way; only the totals are checked at the end.
TEST_F(ClassMembersTest, DamagedCallersAreRefusedOrLeadNowhere)
{
    Write("A.jqclass", "", {{"draw.kq", true}});
    UDClassLibrary* const library = LoadClass("A.jqclass");
    ASSERT_TRUE(library && API(library)) << m_err;
    Unit("A.jqclass:draw.kq", true);

    const std::string pane = FlatBytes([](JQDataWriter& writer) { writer.WriteTD(MethodPane(GetiL(), kTerminalDynamicDispatch)); });
    // Writes a reference by hand, field by field, in the order in which it is read back: name,
    // path, relative name, a block of fixed bytes, then the size of the pane and the pane.
    const std::string sound = FlatBytes([&](JQDataWriter& writer) {
        EXPECT_EQ(API(library)->Identity().GetName().Flatten(&writer), kNoErr);
        writer.Align(2);
        PathRef path("/c/A.jqclass", PathRef::kStringUnix);
        writer.WritePath(&path);
        writer.WriteU32(0);  // no relative name
        writer.Align(4);
        // The length is given because the bytes begin with a zero, which would end an ordinary
        // string at once.
        writer.WriteBytes("\0\1\0\0\0\0\0\0\1\1\0", 11);
        writer.WriteU32(uint32_t(pane.size()));
        writer.WriteBytes(pane.data(), int32_t(pane.size()));
    });
    TMTypeList types;
    // The fixed seed gives the same damage in each run, so a failure can be repeated.
    std::mt19937 random(26);
    int found = 0, refused = 0;
    for (int round = 0; round < 100; round++) {
        std::string text = sound;
        // Three changes in four write a small value from 0 to 15, the rest any byte. The same
        // position may be hit twice.
        for (size_t changes = round ? 1 + random() % 3 : 0; changes > 0; changes--)
            text[random() % text.size()] = char(random() % 4 ? random() % 16 : random());
        // Each round has a caller of its own, so references from earlier rounds can't be counted
        // again.
        Gexon* const caller = Unit("main" + std::to_string(round) + ".kq");
        for (const LinkRefKind& kind : ClassLinkRefKinds()) {
            // Reading moves the position in the buffer, so each kind of reference gets a new
            // reader that starts at the first byte.
            MemInputBuf input(text.data(), text.size());
            JQDataOptions options(&types, nullptr, gJQAPIVersion, false, false);
            JQDataReader reader(&options, &input, GetNonSwappingEndianizer(), 0);
            LoadState load(caller->m_identity, LoadStateFlags::kNoSearch);
            refused += kind.unFlatten(&reader, caller->m_linkObj, &load) != kNoErr;
        }
        for (LinkRefIterator refs(caller->m_linkObj->GetRefs(), KQToUDClassAPILinkRef::kType); refs.More(); refs.Next())
            found += refs.Current()->GetRefee() != nullptr;
        // Reading the same reference again into the same caller must merge it with the first and
        // log exactly one line. The log is emptied beforehand so that only this line is counted.
        if (!round) {  // the first round is repeated with the same data
            MemInputBuf input(text.data(), text.size());
            JQDataOptions options(&types, nullptr, gJQAPIVersion, false, false);
            JQDataReader reader(&options, &input, GetNonSwappingEndianizer(), 0);
            LoadState load(caller->m_identity, LoadStateFlags::kNoSearch);
            (void)m_lines.Take();
            EXPECT_EQ(ClassLinkRefKinds().front().unFlatten(&reader, caller->m_linkObj, &load), kNoErr);
            const std::vector<DebugLine> lines = m_lines.Take();
            ASSERT_EQ(lines.size(), 1u);
            EXPECT_TRUE(lines[0].text.starts_with("Merging duplicate instances of refcounted reference type ")) << lines[0].text;
            EXPECT_NE(lines[0].text.find(" from (main0.kq) to (A.jqclass:"), std::string::npos) << lines[0].text;
        }
        Unload(caller);
        (void)m_lines.Take();
    }
    // Both outcomes have to occur. Otherwise the damage would be so heavy that nothing gets
    // through, or so light that nothing is refused.
    EXPECT_GT(found, 1);
    EXPECT_GT(refused, 0);
}
