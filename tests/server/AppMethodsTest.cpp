/*
 * Calls an application's methods by number through ThisApp and checks the error codes, the values
 * written to the caller's places and the effects on the context. The fixture opens a context,
 * creates the jar of references and puts a ThisApp on top of both. Its Call turns a list of
 * addresses into parameter records, so a test passes null for a place that it leaves out. Variants
 * are passed as the address of a pointer, and a variant that comes back belongs to the test. The
 * tag tests need their service hook set before the context opens.
 */
#include "context/ContextTesting.h"
#include "config/Settings.h"
#include "core/JQExcept.h"
#include "instruments/TargetTagService.h"
#include "server/methods/AppMethodTable.h"
#include "server/ThisApp.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/TestDatum.h"

namespace {

constexpr int32_t kPings = 2040, kCompareFlat = 2028, kNewApp = 2069, kStore = 2111, kFetch = 2112, kDelete = 2113, kNameOfClass = 2156, kConvert = 2358,
                  kConvertOld = 2018, kSize = 2187;

class AppMethods : public ContextTest {
protected:
    AppMethods() : m_context(Open("Methods"))
    {
        EXPECT_EQ(gAppRefJar.Create(), kNoErr);
        m_self = std::make_unique<ThisApp>(m_context);
    }
    ~AppMethods() override
    {
        DisposeGlobalData();
        // ThisApp goes before the jar that was created ahead of it, and the context it was given
        // is closed last. RunPosted then carries out what closing has left to the main queue.
        m_self.reset();
        gAppRefJar.Dispose();
        CloseJQContextObj(&m_context), m_main.RunPosted();
    }

    // Calls the method. Each place is the address of one of the caller's values, or null.
    MgErr Call(int32_t method, std::vector<void*> places, const Caller& caller = kLocalCaller)
    {
        // The records live until AppDoMethod returns, and they point at the caller's own values,
        // so results arrive there directly.
        std::vector<JQObjParamRec> parameters(places.size());
        for (size_t i = 0; i < places.size(); i++)
            parameters[i].data = places[i];
        // Assigning a whole new outcome drops what an earlier call left. Without mayWait, a method
        // has to answer before it returns.
        m_outcome = {.mayWait = false};
        return m_self->AppDoMethod(0, {.method = method, .count = int32_t(places.size()), .parameters = parameters.data(), .caller = caller}, &m_outcome);
    }

    AlignedTypes m_types;
    JQContext* m_context;
    std::unique_ptr<ThisApp> m_self;
    MethodOutcome m_outcome;
};

TEST_F(AppMethods, SaySoWhenTheyDoNotExist)
{
    for (const auto& [method, err] : std::initializer_list<std::pair<int32_t, MgErr>>{
             {2004, 1036}, {2010, 1036}, {2399, 1036}, {2014, kNoErr}, {2005, kNotInThisSystemErr}, {2097, kNotSupportedErr}, {2338, 1072}})
        EXPECT_EQ(Call(method, {nullptr}), err) << method;
    // The loop above got kNoErr from 2014 as a local caller. With the switch at 0, a default
    // Caller is refused with 1032 for the same method.
    m_context->Config().appPropertiesEnabled = 0;
    EXPECT_EQ(Call(2014, {nullptr}, {}), 1032);
}

TEST_F(AppMethods, KeepOneValueForEachName)
{
    TestDatum name(GetStringTD());
    ValueCell(name.Data()).PutText("speed");
    JqVariant value, *given = &value, *taken = nullptr;
    // Starts at 1, so that the 0 expected below proves that the call wrote it.
    uint8_t found = 1;
    EXPECT_EQ(Call(kFetch, {&found, name.Data(), &taken}), kNoErr);
    EXPECT_EQ(found, 0);
    // The second round stores 5 under a name that already holds 3, which must replace the value
    // and not fail.
    for (int32_t number : {3, 5}) {
        EXPECT_EQ(value.SetContents(&number, GetiL()), kNoErr);
        EXPECT_EQ(Call(kStore, {nullptr, name.Data(), &given}), kNoErr);
    }
    // A store without a value is refused and must leave the 5 in place, as the next fetch shows.
    EXPECT_EQ(Call(kStore, {nullptr, name.Data(), nullptr}), kArgErr);
    EXPECT_EQ(Call(kFetch, {&found, name.Data(), &taken}), kNoErr);
    int32_t number = 0;
    EXPECT_EQ(taken->GetI32(&number), kNoErr);
    delete taken;
    // The last stored value 5 plus a found flag of 1 gives 6; a kept 3 would give 4.
    EXPECT_EQ(number + found, 6);
    EXPECT_EQ(Call(kDelete, {nullptr, name.Data()}), kNoErr);
    // The name is gone after the first delete, so a second one is an error.
    EXPECT_EQ(Call(kDelete, {nullptr, name.Data()}), kArgErr);
}

TEST_F(AppMethods, VariantsTakeTheTypeAndAttributesOfOthers)
{
    const int32_t number = 7;
    const double like = 0;
    JqVariant value, wanted, *given = &value, *model = &wanted, *out = nullptr;
    // Joining the codes with | gives kNoErr only if both calls succeeded.
    ASSERT_EQ(value.SetContents(&number, GetiL()) | wanted.SetContents(&like, GetfD()), kNoErr);
    ASSERT_EQ(value.SetAttribute("origin", &number, GetiL()) | wanted.SetAttribute("unit", &number, GetiL()), kNoErr);
    // The number comes from the given variant, the type and the attributes from the model: the
    // integer 7 becomes the double 7.0, gains "unit" and loses "origin". The model's own value 0
    // plays no part.
    ASSERT_EQ(Call(kConvert, {&out, &given, &model}), kNoErr);
    EXPECT_EQ(out->GetType(), GetfD());
    EXPECT_EQ(*static_cast<double*>(out->GetData()), 7);
    EXPECT_TRUE(out->HasAttributeNamed("unit"));
    EXPECT_FALSE(out->HasAttributeNamed("origin"));
    delete out;
    // The pointer is cleared so that the next call isn't handed the address of a deleted variant.
    out = nullptr;
    EXPECT_EQ(Call(kConvert, {&out, &given, nullptr}), kArgErr);
}

TEST_F(AppMethods, OpenFurtherApplications)
{
    gMyComputerJQContext = m_context;
    uint32_t options = 0x100, ref = 0;
    uint8_t stays = 0;
    TestDatum name(GetStringTD());
    EXPECT_EQ(Call(kNewApp, {nullptr, nullptr, nullptr, &options, &stays}), kNoErr) << "a call without a place for the new application's reference failed";
    const PathRef library("/c/library.llb", PathRef::kStringUnix);
    m_context->SetFlag(kRemoteDebugContext, true);  // as in the context of a library
    EXPECT_EQ(m_context->SetBoundFile(&library, 7, 0), kNoErr);
    ValueCell(name.Data()).PutText("second");
    // Asking for a reference makes this call fail after a context named "second" may already have
    // been made, so the error alone isn't enough: the context has to disappear too.
    EXPECT_EQ(Call(kNewApp, {&ref, name.Data(), nullptr, &options, &stays}), kArgErr) << "the call must fail, as contexts of this test have no application";
    // Contexts are closed through posted work, so the queue has to run before the name is looked
    // up.
    m_main.RunPosted();
    EXPECT_FALSE(Exists("second")) << "the failed call left its context behind";
    // With no place for a reference the same name now succeeds, which also shows that the failed
    // call didn't keep it occupied. The last place is left out altogether.
    EXPECT_EQ(Call(kNewApp, {nullptr, name.Data(), nullptr, &options}), kNoErr);
    m_main.RunPosted();
    JQContext* const second = gLocalHost->FindJQContext(PText("second"));
    ASSERT_TRUE(second);
    EXPECT_TRUE(second->IsPrivate());
    EXPECT_EQ(second->GetBoundFile(), 7) << "the new context must use the library's file";
    second->ReleaseAppServerIncDecMethodRefCount();
    m_main.RunPosted();
    // The fixture closes m_context next, so the global must not go on pointing at it.
    gMyComputerJQContext = nullptr;
}

TEST_F(AppMethods, SmallQuestionsHaveSmallAnswers)
{
    TestDatum name(GetStringTD());
    for (const auto& [number, text] : std::initializer_list<std::pair<int32_t, const char*>>{{134, "JQClassPropDefFolder"}, {16384, "Generic"}, {6, "Control"}}) {
        int32_t classId = number;
        EXPECT_EQ(Call(kNameOfClass, {name.Data(), &classId}), kNoErr);
        EXPECT_EQ(ValueCell(name.Data()).Text(), text);
    }
    // These numbers lie beside valid ones: 135 follows 134 and 16383 precedes 16384, so a range
    // check that is off by one shows up here.
    for (int32_t classId : {0, 135, 16383, 16538})
        EXPECT_EQ(Call(kNameOfClass, {name.Data(), &classId}), kArgErr) << classId;

    int32_t delay = 0, old = 0;
    EXPECT_EQ(Call(kPings, {nullptr, &delay, &old}), kNoErr);
    EXPECT_EQ(old, GetDefaultSetting(329));
    // The delay passed was 0, yet the setting reads 1 afterwards, while the caller's third place
    // got the former value.
    EXPECT_EQ(GetSetting(329), 1);
    DisposeSettings();

    TestDatum type(GetInt1DTD());
    uint32_t result = 0;
    ValueCell(type.Data()).PutWords({4, 3});  // the type of a 32-bit integer
    // With one type the answer is 256; with the same type given twice it is 0, so 0 stands for
    // equality and a missing partner isn't taken for an equal one.
    EXPECT_EQ(Call(kCompareFlat, {&result, type.Data()}), kNoErr);
    EXPECT_EQ(result, 256u);
    EXPECT_EQ(Call(kCompareFlat, {&result, type.Data(), type.Data()}), kNoErr);
    EXPECT_EQ(result, 0u);

    // Sizes are in bits. Texts and arrays have no fixed size and answer 0, which is not an error.
    for (const auto& [kind, bits] : {std::pair(GetiL(), 32u), {GetfD(), 64u}, {GetBoolTD(), 1u}, {GetStringTD(), 0u}, {GetInt1DTD(), 0u}}) {
        JqVariant value, *given = &value;
        EXPECT_EQ(value.SetContents(nullptr, kind), kNoErr);
        EXPECT_EQ(Call(kSize, {&result, &given}), kNoErr);
        EXPECT_EQ(result, bits);
    }
}

TEST_F(AppMethods, ConvertOldData)
{
    TestDatum type(GetInt1DTD()), data(GetStringTD()), newType(GetInt1DTD()), newData(GetStringTD());
    // The length is given because the second byte is zero; a plain C string would end after the
    // first.
    constexpr std::string_view kYes("\x80\0", 2);  // old booleans had two bytes
    ValueCell(type.Data()).PutWords({4, 0x20});
    ValueCell(data.Data()).PutText(kYes);
    uint8_t isNew = 0;
    EXPECT_EQ(Call(kConvertOld, {nullptr, &isNew, type.Data(), data.Data(), newType.Data(), newData.Data()}), kNoErr);
    // The two old bytes 0x80 0x00 shrink to a single byte 1.
    EXPECT_EQ(ValueCell(newData.Data()).Text(), "\1");
    // Data without its type can't be converted, so a null in the type's place is an error, unlike
    // a null for a result.
    EXPECT_EQ(Call(kConvertOld, {nullptr, &isNew, nullptr, data.Data(), newType.Data(), nullptr}), kArgErr);
    EXPECT_EQ(Call(kConvertOld, {nullptr}), kNoErr) << "a call without places for its results failed";
}

// Provides one name for one class.
class Pumps : public NameProvider {
public:
    MgErr GetIOControlNames(uint32_t, const uint8_t*, _LStrArray*** names, JqVariantArray***, const JqVariant*, int32_t, void*) override { return Give("north", names); }
    MgErr GetIOControlAttributes(uint32_t, const uint8_t*, LStr** name, _LStrArray*** attributes, const JqVariant* filter, void*) override
    {
        // The ending tells the test whether a filter reached the provider: "north here" without
        // one, "north there" with one.
        return Give(std::string(TextOf(name)) + (filter ? " there" : " here"), attributes);
    }
    // Counting does nothing, as the one instance is static and must not be deleted by a release.
    void AddRef() override {}
    void ReleaseRef() override {}

private:
    static MgErr Give(const std::string& text, _LStrArray*** texts) { return CodeOf([&] { ValueCell(texts).PutTexts(std::vector{text}); }); }
};

struct WithTagServices {  // has to be made before the target
    WithTagServices() { gNewTargetTagService = NewTargetTagService; }
    ~WithTagServices() { gNewTargetTagService = nullptr; }
};
// Bases are constructed in the order they are listed, so the hook is set before AppMethods opens
// its context. They are destroyed in reverse, so it is cleared after the context has closed.
class AppTagMethods : WithTagServices, public AppMethods {};

TEST_F(AppTagMethods, KnowTheNamesForControls)
{
    static Pumps pumps;  // static, as the context releases it last
    TagServiceOfContext(m_context)->RegisterNameProvider(m_context->GetImportedHandle(), PText("Pumps"), &pumps, true);
    TestDatum texts(GetStr1DTD()), tagClass(GetStringTD()), name(GetStringTD()), server(GetStringTD());
    const ValueCell answer(texts.Data());
    ValueCell(tagClass.Data()).PutText("Pumps");
    ValueCell(name.Data()).PutText("north");
    ValueCell(server.Data()).PutText("rig");
    EXPECT_EQ(Call(2091, {texts.Data(), tagClass.Data()}), kNoErr);
    EXPECT_EQ(answer.Texts(), std::vector<std::string>{"north"});
    EXPECT_EQ(Call(2092, {texts.Data(), tagClass.Data(), name.Data()}), kNoErr);
    EXPECT_EQ(answer.Texts(), std::vector<std::string>{"north here"});
    // The null skips an optional place, so that the server's name arrives in the fifth one and
    // becomes the provider's filter.
    EXPECT_EQ(Call(2092, {texts.Data(), tagClass.Data(), name.Data(), nullptr, server.Data()}), kNoErr);
    EXPECT_EQ(answer.Texts(), std::vector<std::string>{"north there"});
}

}  // namespace
