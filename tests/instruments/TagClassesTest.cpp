/*
 * Checks the numbers of tag classes, the details read from a control's attributes, the lists of
 * names and open sessions, and their use by several threads. The fixture provides a server that
 * knows one application, 7, and gives it the context opened here. Names asks the provider for
 * detailed items, which Items turns into short texts for comparison and disposes of at its end.
 * m_visa records the searches made, so a test can also show that there were none.
 */
#include "instruments/TagClasses.h"
#include "TestVISA.h"
#include "context/ContextTesting.h"
#include "instruments/TagExchange.h"
#include "support/EngineThread.h"
#include "types/core/StartedTypes.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/refnums/TDTag.h"

namespace {

using testing::ElementsAre;

struct ServerOfTagClasses : IAppServerExec {
    // Other references have no context, which the calls with application 8 report as kNotFoundErr.
    JQContext* GetContextFromAppRef(uint32_t appRef) override { return appRef == 7 ? m_context : nullptr; }
    JQContext* m_context = nullptr;
};

// Variants as the callers hold them, written as "n=name g=icon id=code f=flags".
struct Items {
    JqVariantArray** array = nullptr;
    // The calls under test fill the array, but the caller has to dispose of it. One Items can
    // serve several calls.
    ~Items()
    {
        if (array)
            DisposeJqVariantAttrValueArrHdl(array);
    }
    std::vector<std::string> Texts() const
    {
        std::vector<std::string> texts;
        for (int32_t i = 0; array && i < (*array)->count; i++) {
            JqVariant** item = &(*array)->elements[i];
            std::string text;
            LText name;
            if (!JqVariantCStrGetStringAttr(item, "n", &name.h))
                text = name.Str();
            // Zero means success, so an attribute that an item lacks is left out of its text. The
            // cast shows 0xFFFFFFFF as -1.
            for (const char* key : {"g", "id", "f"})
                if (uint32_t value = 0; !JqVariantCStrGetUI32Attr(item, key, &value))
                    text += std::string(" ") + key + "=" + std::to_string(int32_t(value));
            texts.push_back(text);
        }
        return texts;
    }
};

class TagClasses : public ContextTest {
protected:
    TagClasses()
    {
        EXPECT_EQ(InitRefObjects(), kNoErr);
        m_server.m_context = m_context;
    }
    ~TagClasses() override
    {
        TagListDepot::Shutdown();
        DisposeAllRefObjs();
        Component<IAppServerExec>::Provide(nullptr);  // the context's application isn't that of this server
        CloseJQContextObj(&m_context);
    }
    static MgErr Names(const char* tagClass, Items* items, const JqVariant* tag = nullptr, uint32_t appRef = 7)
    {
        return GetTagCompatibilityNameProvider()->GetIOControlNames(appRef, PText(tagClass), nullptr, &items->array, tag, 0, nullptr);
    }

    StartedTypes m_types;
    // Members are made in this order and destroyed in reverse, so the types are started before the
    // context is opened and outlast the server.
    JQContext* m_context = Open("one");
    Provided<IAppServerExec, ServerOfTagClasses> m_server;
    TestVISA m_visa;
};

TEST_F(TagClasses, HaveNumbers)
{
    // Each of these numbers must survive the way to its name and back. 5 and 18 are left out: the
    // name for 5 comes from the user-defined tag, and 18 has none.
    for (int32_t type : {2, 3, 4, 7, 8, 9, 10, 11, 12, 13, 14, 15, 16, 17, 19, 20, 21, 22, 23})
        EXPECT_EQ(GetTagType(GetTagClass(type, TDR())), type);
    EXPECT_EQ(GetTagType(nullptr), 0);
    EXPECT_EQ(GetTagType(PText("GenericClass")), 5);
    EXPECT_EQ(GetTagClass(5, TDR()), nullptr);
    // The result is a Pascal string, so its text starts behind the length byte.
    EXPECT_EQ(PText(std::string_view(reinterpret_cast<const char*>(GetTagClass(5, TDRUserDefinedTag(PText("Mine")))) + 1, 4)).Str(), "Mine");
    EXPECT_TRUE(IsVISATagClass(PText("VISAOpenSessions")));
    // Case counts, so "visa" is not this class and gets the general number 5 below.
    EXPECT_FALSE(IsVISATagClass(PText("visa")));
    (void)m_lines.Take();
    EXPECT_EQ(GetTagType(PText("visa")), 5);
    EXPECT_EQ(GetTagClass(18, TDR()), nullptr);
    EXPECT_THAT(m_lines.Take(), ElementsAre(DebugLine{0, "GetTagType : tagClass 'visa' assigned tagType of kGenClassTagType"},
                                            DebugLine{3, "GetTagClass: Tag type (18) not supported"}));
}

TEST_F(TagClasses, ReadWhatAControlAsksFor)
{
    JqVariant* tag = nullptr;
    CompatibilityTagInfo info;
    EXPECT_EQ(JqVariantCStrSetUI32Attr(&tag, "displayFilter", 0x2004), kNoErr);
    EXPECT_EQ(JqVariantCStrSetStringAttr(&tag, "typeClass", LText("AI").h), kNoErr);
    EXPECT_EQ(BuildCompatibilityTagInfo(tag, &info, PText("SampraTask"), 3), kNoErr);
    EXPECT_EQ(info, (CompatibilityTagInfo{kSampraTaskTag, InternTagString("AI"), 0x2004}));
    // The 3 passed as the last argument must arrive as 1.
    EXPECT_EQ(info.forceRefresh, 1);
    EXPECT_EQ(JqVariantCStrSetUI32Attr(&tag, "device", 5), kNoErr);
    // The device has to be a text, so the number makes the reading fail. info must then keep what
    // the earlier call stored, not a half-read VISA tag.
    EXPECT_NE(BuildCompatibilityTagInfo(tag, &info, PText("VISA"), 0), kNoErr);
    EXPECT_EQ(info.tagType, kSampraTaskTag);
    JqVariantDestroy(tag);
}

TEST_F(TagClasses, OfferNamesAndFixedItems)
{
    JqVariant* tag = nullptr;
    EXPECT_EQ(JqVariantCStrSetUI32Attr(&tag, "displayFilter", 0x2000), kNoErr);
    // The name is in lower case, yet the list must show it once and in capitals.
    OpenSession("asrl1::instr", kRefObjVisa);
    Items items;
    EXPECT_EQ(Names("VISA", &items, tag), kNoErr);
    const auto all = ElementsAre("ASRL1::INSTR g=1123 f=196608", "GPIB0::2::INSTR f=196608", " id=-1 f=196608", " id=3 f=196608");
    EXPECT_THAT(items.Texts(), all);
    // Nothing has changed since the last call, which is reported as 1, and the items stay.
    EXPECT_EQ(Names("VISA", &items, tag), 1);
    EXPECT_THAT(items.Texts(), all);
    EXPECT_EQ(Names("VISA", &items), kNoErr) << "without a category there must be no error";
    // Without the filter in the tag, the names are missing and one fixed item remains. The new
    // list replaces the old one in the same array.
    EXPECT_THAT(items.Texts(), ElementsAre(" id=3 f=196608"));
    EXPECT_EQ(Names("SampraTask", &items), kNoErr);
    EXPECT_THAT(items.Texts(), ElementsAre(" id=2 f=196608"));
    EXPECT_EQ(Names("VISA", &items, tag, 8), kNotFoundErr);
    JqVariantDestroy(tag);
}

// The main thread asks like this for clients, without taking the details.
TEST_F(TagClasses, SearchForNothingThatNobodyTakes)
{
    LStrArrayHandle names = nullptr;
    const auto ask = [&](uint32_t appRef) {
        return GetTagCompatibilityNameProvider()->GetIOControlNames(appRef, PText("VISA"), &names, nullptr, nullptr, 0, nullptr);
    };
    EXPECT_EQ(ask(7), kNoErr);
    EXPECT_EQ(ask(7), kNoErr) << "a second call without any change failed";
    EXPECT_EQ(ask(8), kNotFoundErr);
    EXPECT_EQ(m_visa.m_searches.size(), 0u);
}

TEST_F(TagClasses, ListOpenSessions)
{
    OpenSession("scope", kRefObjIVI);
    OpenSession("rig", kRefObjVisa);
    LStrArrayHandle names = nullptr;
    EXPECT_EQ(GetIOControlOpenSessions(7, PText("IVI"), nullptr, 0, &names), kNoErr);
    // The other open session is a VISA one and must not appear. The test has to stop here on a
    // wrong count, because the next line reads element 0.
    ASSERT_EQ((*names)->count, 1);
    EXPECT_EQ(LHStrCmp((*names)->elements[0], LText("scope").h), 0);
    EXPECT_EQ(LStrArrayResize(&names, 0), kNoErr);
    Items items;
    // This form gives variants with flags instead of bare names.
    EXPECT_EQ(GetIOControlOpenSessionsEx(7, PText("VISA"), nullptr, 0, &items.array), kNoErr);
    EXPECT_THAT(items.Texts(), ElementsAre("rig f=1"));
    // Without the server, there is nobody to find a context for application 7.
    Component<IAppServerExec>::Provide(nullptr);
    EXPECT_EQ(GetIOControlOpenSessionsEx(7, PText("VISA"), nullptr, 0, &items.array), kNotFoundErr);
}

// Clients, hosts and programs ask for names while sessions are opened and closed.
TEST_F(TagClasses, ServeManyThreads)
{
    // Up to this number, recording a search needs no reallocation while the threads run.
    m_visa.m_searches.reserve(10000);
    RefObject* const scope = OpenSession("scope", kRefObjVisa);
    VisaSesnRecord* const record = scope->visaRecord;
    auto ask = [&] {
        for (int32_t i = 0; i < 100; i++) {
            Items items, sessions;
            // Both 0 and 1 are right here: whether the names changed since the last call depends
            // on the other threads.
            EXPECT_LE(Names(i % 3 ? "VISA" : "Motion", &items), 1);
            EXPECT_LE(GetIOControlOpenSessionsEx(7, PText("VISA"), nullptr, i % 2, &sessions.array), 1);
            // The main thread keeps taking away the record of the one session and putting it back,
            // so a list may have one entry or none.
            EXPECT_LE(sessions.Texts().size(), 1u);
            GetTagCompatibilityNameProvider()->ReleasingIOControlNameList(7, PText("VISA"), nullptr);
        }
    };
    auto exchange = [&] {
        for (int32_t i = 0; i < 100; i++) {
            // Each round names another device and so asks for a different list, with a forced
            // refresh in every second round.
            const CompatibilityTagInfo info{.tagType = kVISATag, .displayFilter = 0x2000, .device = InternTagString(std::to_string(i)), .forceRefresh = i % 2};
            const TagList* const list = GetRemoteTagList(info, PText("10.0.0.1"), i % 5, nullptr);
            EXPECT_GE(FlattenTagList(list).size(), 4u + 28 + 2 * 44);
            const std::string sent = FlattenCompatibilityTagInfo(info);
            CompatibilityTagInfo received;
            // The return value is the number of bytes read, which must be all that were sent.
            EXPECT_EQ(UnflattenCompatibilityTagInfo(sent.data(), uint32_t(sent.size()), &received), sent.size());
            EXPECT_EQ(received, info);
            MarkTagListsForUpdate(PText("10.0.0.1"), i % 5);
        }
    };
    EngineThread asking(ask), exchanging(exchange);
    for (int32_t i = 0; i < 200; i++) {
        // The record and the flag change under one lock, so whoever holds the mutex can't see the
        // one without the other.
        ThMutexHolder held(GetRefObjMutex());
        // The last round, 199, is odd and puts the record back, so the session is complete again
        // when the fixture disposes of it.
        scope->visaRecord = i % 2 ? record : nullptr;
        ModifyRefNumOpenSesnFlag(kOpenSessionsChanged, kVISASessions);
    }
    // Both threads must end before the fixture shuts down the lists and closes the context they
    // use.
    asking.Join();
    exchanging.Join();
}

}  // namespace
