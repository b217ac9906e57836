#include "instruments/TagDrivers.h"
#include "external/Installed.h"
#include "objects/StartedClasses.h"
#include "objects/sessions/GenClass.h"
#include "support/DebugLines.h"
#include "support/Texts.h"

namespace {

class TagDrivers : public testing::Test {
protected:
    TagDrivers()
    {
        InstallModule("tagdriver.out");
        InstallModule("silent.out");
        EXPECT_EQ(InitExtCode(), kNoErr);
    }
    ~TagDrivers() override { UnloadAllTagDrivers(); }
    static void Register(const char* tagClass, const char* library)
    {
        EXPECT_EQ(GMRegisterClass({TDRUserDefinedDAZu(kUserDefinedTagKind, tagClass, "Thing"), library, {}, -1}), kNoErr);
    }
    static MgErr Names(const char* tagClass, int32_t flags = 0)
    {
        return GetTagDriverNameProvider()->GetIOControlNames(7, PText(tagClass), nullptr, nullptr, nullptr, flags, nullptr);
    }

    StartedClasses m_classes;
    DebugLines m_lines;
};

TEST_F(TagDrivers, AnswerForTheirClass)
{
    Register("Pumps", "tagdriver.out");
    Register("Refused", "tagdriver.out");
    Register("Silent", "silent.out");
    Register("Missing", "nowhere.out");
    const std::string tooLong(32, 'x');
    const struct {
        std::string tagClass;
        bool served;
        MgErr names;
    } cases[] = {{"Pumps", true, 10}, {"Refused", false, 10}, {"Silent", false, 4}, {"Missing", false, 4}, {"Unknown", false, 4}, {tooLong, false, 4}};
    for (const auto& c : cases) {
        EXPECT_EQ(IsTagDriverTagClass(7, PText(c.tagClass)), c.served) << c.tagClass;
        EXPECT_EQ(Names(c.tagClass.c_str(), 3), c.names) << c.tagClass;
    }
    EXPECT_FALSE(IsTagDriverTagClass(7, nullptr));

    // Functions that the driver lacks give a neutral answer.
    NameProvider* const provider = GetTagDriverNameProvider();
    const PText pumps("Pumps");
    EXPECT_EQ(provider->DoAction(7, nullptr, 0, pumps, nullptr, 0, nullptr, nullptr), 5);
    EXPECT_EQ(provider->GetIOControlAttributes(7, pumps, nullptr, nullptr, nullptr, nullptr), kNotSupportedErr);
    provider->ReleasingAppRef(7, pumps, nullptr);
    ExtLib_t* library = nullptr;
    void* left = nullptr;
    ASSERT_EQ(LoadExternalLib("tagdriver.out", &library), kNoErr);
    ASSERT_EQ(LoadExternalFunc("TagDriverLeft", &library, &left), kNoErr);
    EXPECT_EQ(reinterpret_cast<int (*)()>(left)(), 7);
    UnloadExternalLib(library);

    UnloadAllTagDrivers();
    EXPECT_EQ(Names("Pumps"), 4);
}

TEST_F(TagDrivers, OfTheOtherTerminalsServeThoseWithoutOne)
{
    Register("SampraTerminal", "tagdriver.out");
    for (uint32_t application : {7, 8})
        EXPECT_TRUE(IsTagDriverTagClass(application, PText("zbTerminal")));
    EXPECT_EQ(Names("zbTerminal"), 7);
}

TEST_F(TagDrivers, AreTriedOnceUnlessAskedAgain)
{
    OMRCPropsLibraryResolver library;
    library.SetLibraryName("late.out");
    EXPECT_EQ(LoadTagDriver(PText("Late"), library, false), -1);
    library.SetLibraryName("tagdriver.out");
    EXPECT_EQ(LoadTagDriver(PText("Late"), library, false), -1);
    EXPECT_EQ(LoadTagDriver(PText("Late"), library, true), kNoErr);
    EXPECT_EQ(Names("Late"), 7);
    library.SetLibraryName("silent.out");
    EXPECT_EQ(LoadTagDriver(PText("Mute"), library, false), -2);
    EXPECT_EQ(LoadTagDriver(PText(std::string(32, 'x')), library, false), kMemErr);
}

}  // namespace
