/*
 * Starts and stops the service that gives the engine its texts, and compares what other parts of
 * the engine then read: messages, tokens, file types and the language. The fixture names the
 * engine's file before the engine starts and puts a resource file below the temporary root. Each
 * test installs the file it needs before it calls Init, because that is when the file is looked
 * for. Without a file the built-in texts must serve. The last test covers the error texts, which
 * have a service and folders of their own.
 */
#include "app/texts/ResourceService.h"
#include "app/AppInfo.h"
#include "app/AppState.h"
#include "engine/support/StartedEngine.h"
#include "app/texts/ErrorFolders.h"
#include "app/folders/StandardFolders.h"
#include "config/CfgTokens.h"
#include "core/memory/AutoDeletor.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "diagnostics/errors/Language.h"
#include "files/resources/ResourceManager.h"
#include "panels/connection/PluginExports.h"
#include "services/probes/ToProbeString.h"
#include "support/DebugLines.h"
#include "support/OtherTexts.h"
#include "support/Places.h"
#include "support/TempRoot.h"
#include "text/strings/StringUtils.h"
#include <cstdlib>
#include <fstream>
#include <random>

namespace fs = std::filesystem;

namespace {

constexpr char kSystem[] = "/c/fq-rt/system";

class Texts : public StartedEngine {
protected:
    void SetUp() override
    {
        // Set before the engine starts, so that it finds itself in the folder that also holds
        // kSystem.
        SetAppFileName("/c/fq-rt/engine.out");
        StartedEngine::SetUp();
    }
    void TearDown() override
    {
        // Also runs after tests that have already called Uninit or haven't called Init at all, so
        // Uninit must bear both. It comes before the engine's own end.
        GetJQResourceService()->Uninit();
        StartedEngine::TearDown();
    }
    // Copying fails with an exception if the file is already there, so a test can install it once
    // per folder.
    static void Install(const std::string& folder)
    {
        fs::create_directories(RootFolder() + folder);
        fs::copy_file(ENGINE_TEXTS, RootFolder() + folder + "/rtapp.rsc");
    }
    // The result of the reading is dropped on purpose: the text stays empty if the file lacks it
    // or there is no file.
    static std::string Welcome()
    {
        std::string text;
        (void)RGetIndStringToStdString(GetAppState()->m_resourceFile, &text, 7001, 1);
        return text;
    }

    DebugLines m_lines;
};

}  // namespace

TEST_F(Texts, ComeFromTheResourceFileThatTheBuildMakes)
{
    Install(kSystem);
    ASSERT_EQ(GetJQResourceService()->Init(), kNoErr);
    // The text is read as it stands in the file. Whoever shows it has to fill in the %s.
    EXPECT_EQ(Welcome(), "Welcome to Quormex Real-Time %s");
    EXPECT_EQ(PathRef::GetTypeFromExtension("a.kq"), MakeQuadChar("JQIN"));
    EXPECT_EQ(GetTypeBanner(), " Real-Time ");
    EXPECT_STREQ(GetJQLanguageName(), "English");
    for (const DebugLine& line : m_lines.Take())
        EXPECT_LT(line.severity, kDWarnInternal) << line.text;
}

TEST_F(Texts, GoWithTheEngineAndComeWithTheNext)
{
    Install(kSystem);
    // The second round shows that Init loads everything again after Uninit has dropped it.
    for (int32_t start = 0; start < 2; start++) {
        ASSERT_EQ(GetJQResourceService()->Init(), kNoErr);
        EXPECT_EQ(PathRef::GetTypeFromExtension("a.kq"), MakeQuadChar("JQIN"));
        EXPECT_EQ(GetJQResourceService()->Uninit(), kNoErr);
        // The known file types go with the service, so the extension has no type until the next
        // Init.
        EXPECT_EQ(PathRef::GetTypeFromExtension("a.kq"), 0u);
    }
    for (const DebugLine& line : m_lines.Take())
        EXPECT_LT(line.severity, kDWarn) << line.text;
}

TEST_F(Texts, AnswerCodeThatPrintsWithoutBeingAProbe)
{
    Install(kSystem);
    ASSERT_EQ(GetJQResourceService()->Init(), kNoErr);
    AutoDSHandle<LStrHandle> text;
    // There is no probe here, so the function must refuse with its error and still fill the handle
    // with the reason. The handle is made by the call, and AutoDSHandle disposes of it.
    EXPECT_EQ(GetToProbeString(nullptr, nullptr, 0, nullptr, 1, text.Slot()), kWrongKQKindErr);
    EXPECT_EQ(StdStringFromLStr(text), "This function works in probes only.");
}

TEST_F(Texts, ForViewersThatCantShowAPanelAreThoseOfTheFile)
{
    // Puts texts of its own into the file, so that the answer below can't be mistaken for the
    // built-in one.
    InstallOtherTexts(RootFolder() + kSystem, "The remote panel cannot be shown.", "Panels aren't for other machines.");
    ASSERT_EQ(GetJQResourceService()->Init(), kNoErr);
    char text[256];
    NPGetRemotePanelErrorString(1, text);
    EXPECT_STREQ(text, "Panels aren't for other machines.");
}

TEST_F(Texts, AreBuiltInWithoutTheFile)
{
    // Nothing has been installed, and Init must succeed all the same. The 0 stands for no open
    // file.
    ASSERT_EQ(GetJQResourceService()->Init(), kNoErr);
    EXPECT_EQ(GetAppState()->m_resourceFile, 0);
    EXPECT_EQ(CfgToken(235), "RTTarget.ApplicationPath");
    // A number without a token gets a name made of the number itself, so that callers have a
    // usable string in any case.
    EXPECT_EQ(CfgToken(9999), "token9999");
}

TEST_F(Texts, AreInEnglishForALanguageWithoutAny)
{
    Install(std::string(kSystem) + "/english");
    // No folder was installed for this language, so the service has to fall back to the english
    // one. The variable belongs to the whole process and is reset as soon as Init has read it.
    setenv("FQ_LANGUAGE", "Elvish", 1);
    ASSERT_EQ(GetJQResourceService()->Init(), kNoErr);
    setenv("FQ_LANGUAGE", "", 1);
    EXPECT_EQ(Welcome(), "Welcome to Quormex Real-Time %s");
}

// A damaged file may give some of its texts or none, but does no harm.
TEST_F(Texts, MayBeDamaged)
{
    std::ifstream in(ENGINE_TEXTS, std::ios::binary);
    const std::string whole(std::istreambuf_iterator<char>(in), {});
    const std::string path = RootFolder() + kSystem + "/rtapp.rsc";
    // The fixed seed gives the same damage in every run, so a round that fails can be repeated.
    std::minstd_rand random(16);
    for (int32_t round = 0; round < 300; round++) {
        // Every fourth round (0, 4, 8 and so on) cuts the text at a random length, and the others
        // keep it whole.
        std::string damaged = whole.substr(0, round % 4 ? whole.size() : random() % whole.size());
        // Overwrites up to 19 bytes: none in round 20, 19 in round 39. About a third of them
        // become 0xFF and the rest are random. A text that was cut to nothing is left alone, as
        // there would be no position to draw.
        for (int32_t i = 0; i < round % 20 && !damaged.empty(); i++)
            damaged[random() % damaged.size()] = char(random() % 3 ? random() : 0xFF);
        std::ofstream(path, std::ios::binary) << damaged;
        EXPECT_EQ(GetJQResourceService()->Init(), kNoErr) << round;
        (void)Welcome();
        (void)CfgToken(235);
        (void)PathRef::GetTypeFromExtension("a.kq");
        GetJQResourceService()->Uninit();
    }
    EXPECT_EQ(GetAppState()->m_resourceFile, 0);
}

TEST_F(Texts, OfErrorsComeWithTheEngine)
{
    fs::create_directories(RootFolder() + kSystem);
    fs::copy(ERROR_TEXTS, RootFolder() + kSystem + "/errors", fs::copy_options::recursive);
    // The service comes first, then the standard folders, then the error folders. The end of the
    // test takes them down in the opposite order.
    ASSERT_EQ(GetJQErrorsService()->Init(), kNoErr);
    ASSERT_EQ(InitStandardFolders(), kNoErr);
    ASSERT_EQ(StartErrorFolders(), kNoErr);
    uint8_t text[256];
    GetErrorString(kMemErr, text);
    // The text is preceded by its length: text[0] holds the number of characters and they begin at
    // text[1]. So 256 bytes hold the longest possible one.
    EXPECT_EQ(std::string(text + 1, text + 1 + text[0]), "There is not enough memory.");
    // One error code for each component whose library or peer may be missing.
    for (const MgErr code : {60, 1143, 1511, 1556, -823, -2209, -2519, -68004})
        EXPECT_TRUE(GetErrorText(code, text, nullptr)) << code;
    int32_t families = 0;
    EXPECT_EQ(GGetNumErrorFamilies(&families), 1);
    // The call makes the array, and the caller gives it back through DisposePathArray.
    PathArrayHandle folders = nullptr;
    EXPECT_EQ(GetErrorPaths(&folders), kNoErr);
    EXPECT_EQ((*folders)->count, 12);
    Component<IPaths>::Get().DisposePathArray(&folders);
    StopErrorFolders();
    DisposeStandardFolders();
    GetJQErrorsService()->Uninit();
}
