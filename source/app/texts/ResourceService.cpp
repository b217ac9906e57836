#include "app/texts/ResourceService.h"
#include "app/texts/ResourceFile.h"
#include "app/AppInfo.h"
#include "app/AppState.h"
#include "app/interfaces/JQMGAppInterface.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "diagnostics/errors/Language.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/RFReader.h"
#include "loading/containers/BoundApp.h"
#include "platform/Host.h"
#include <utility>

static std::string gTypeBanner;

const std::string& GetTypeBanner() { return gTypeBanner; }

// Returns the path of the resource file in the folder of the target's language, inside the engine's folder. A
// language without a folder gets the English texts.
PathRef ResourceFilePath()
{
    PathRef folder(PathRef::kAbsolute);
    Path out = &folder;
    OrThrow(FResDir(&out));
    char language[256] = "";
    GetLanguageName(language);
    if (language[0]) {
        PathRef own = folder;
        own.Append(language);
        if (own.Exists())
            folder = own;
        else
            folder.Append("english");
    }
    folder.Append("rtapp.rsc");
    return folder;
}

static MgErr OpenBoundApp(AppState* state)
{
    PathRef path(PathRef::kAbsolute);
    if (!IsBoundApp() || CfgGetDefault(kCfgPath, CfgToken(kApplicationPathSetting), &path) || !path.IsFile())
        return kNoErr;
    const MgErr err = ROpenFile(&path, kFMReadOnly, &state->m_boundAppResourceFile, nullptr, nullptr);
    if (!err) {
        OrThrow(path.CopyToPath(&state->m_boundAppPath));
        gBoundApp = {path, state->m_boundAppResourceFile};
        state->m_boundAppReader = NewRFReader(state->m_boundAppResourceFile);
    }
    if (AppFilesTrailer trailer; !GetRunTimeAppFilesInfo(&trailer))
        state->m_boundAppFlags = trailer.flags;
    return err == kNotResourceFileErr ? kNoErr : err;
}

// Resource 'vers' 5 holds a version, and the language's number and name.
static void ReadLanguage(const RFReader& file)
{
    constexpr int32_t kLanguageVersion = 5, kNumberAt = 4, kNameAt = 6;
    const uint8_t* data = nullptr;
    int32_t size = 0;
    if (file.GetResourcePtr(MakeQuadChar("vers"), kLanguageVersion, &data, &size) || size <= kNameAt || size <= kNameAt + data[kNameAt]) {
        DBG_REPORT(kDWarn, "no lang vers");
        return;
    }
    const std::string name(data + kNameAt + 1, data + kNameAt + 1 + data[kNameAt]);
    SetJQLanguage(int16_t(data[kNumberAt] << 8 | data[kNumberAt + 1]), name.c_str());
}

static UHandle TakeExtensions(int32_t refnum, int32_t number)
{
    UHandle list = nullptr;
    if (RGet(refnum, MakeQuadChar("EXTL"), number, &list))
        return nullptr;
    RDetach(list);
    return list;
}

static MgErr InitTypeBanner(int32_t refnum)
{
    constexpr int32_t kBanners = 11600, kStage = gJQAPIVersion >> 12 & 15, kRelease = 8;
    gTypeBanner.clear();
    if (ReadSetting("NoTypeBanner"))
        return kNoErr;
    std::string text;
    if (const MgErr err = RGetIndStringToStdString(refnum, &text, kBanners, 3))
        return err;
    if (kStage != kRelease)
        text = std::string(gMGApp->GetJQEditorVersionStr()) + " (32-bit)";
    if (!text.empty())
        gTypeBanner = " " + text + " ";
    return kNoErr;
}

static void ReadTexts(AppState* state)
{
    ReadLanguage(*state->m_reader);
    PathRef::SetExtensionLists(TakeExtensions(state->m_resourceFile, 0), TakeExtensions(state->m_resourceFile, 2));
    if (InitTypeBanner(state->m_resourceFile))
        DBG_REPORT(kDWarn, "bad JQType");
}

MgErr CloseBoundApp()
{
    AppState* const state = GetAppState();
    gBoundApp = {};
    delete std::exchange(state->m_boundAppReader, nullptr);
    const int32_t file = std::exchange(state->m_boundAppResourceFile, 0);
    return file && file != state->m_resourceFile ? RCloseFile(file) : kNoErr;
}

namespace {

class JQResourceService final : public BasicService {
public:
    JQResourceService() : BasicService("JQResource", {}) {}

    MgErr Init() override
    {
        const MgErr err = CodeOf([&] {
            AppState* const state = GetAppState();
            const PathRef path = ResourceFilePath();
            if (const MgErr err = ROpenResFileIntoList(&path, 0)) {
                DBG_REPORT(kDPrintf, "The texts in " << path << " can't be read, error " << err);
                return;
            }
            state->m_resourceFile = gRsrcFiles[0];
            state->m_reader = NewRFReader(state->m_resourceFile);
            if (const MgErr err = OpenBoundApp(state))
                DBG_REPORT(kDWarn, "The application's own resources cannot be read, error " << err);
            ReadTexts(state);
        });
        if (err)
            (void)Uninit();
        return err;
    }

    MgErr Uninit() override
    {
        AppState* const state = GetAppState();
        delete std::exchange(state->m_reader, nullptr);
        PathRef::SetExtensionLists(nullptr, nullptr);
        (void)CloseBoundApp();
        for (int32_t& file : gRsrcFiles)
            if (file)
                RCloseFile(std::exchange(file, 0));
        state->m_resourceFile = 0;
        state->m_boundAppFlags = 0;
        FDestroyPath(&state->m_boundAppPath);
        return kNoErr;
    }
};

}  // namespace

IServiceObject* GetJQResourceService()
{
    static JQResourceService service;
    return &service;
}
