// Methods that open other applications and units, and methods that read or change settings.
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "context/ContextApi.h"
#include "context/ContextIterators.h"
#include "context/IPaths.h"
#include "context/JQTarget.h"
#include "context/TypedSettings.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/MGAppInterface.h"
#include "files/manager/FileManager.h"
#include "host/connection/RTProtocol.h"
#include "instruments/TargetTagService.h"
#include "server/AsyncRef.h"
#include "server/InternalCommands.h"
#include "server/methods/AppMethodTable.h"
#include "server/methods/GuardedSettings.h"
#include "server/methods/OpenKQFromBuffer.h"
#include "server/NetworkServers.h"
#include "server/refs/KQRef.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "units/Gexon.h"
#include <memory>

// A parameter's text as a Pascal string.
struct ShortText {
    ShortText(const MethodCall& call, int32_t i) { StdStringToPStr(call.Text(i), text); }
    uint8_t text[256];
};

// -- Applications

static MgErr GiveApp(const AppMethodCall& call, uint32_t ref)
{
    call.Give(0, ref);
    if (!ref)
        return kArgErr;
    return call.Has(0) ? kNoErr : JQAppRefRelease(ref);  // if the client takes no result, the reference is released here
}

static MgErr OpenApp(const AppMethodCall& call)
{
    const ShortText name(call, 1);
    return GiveApp(call, name.text[0] ? NewAppRefByContextName(&call.app, name.text) : call.app.CreateJQAppReference());
}

static MgErr OpenMainApp(const AppMethodCall& call)
{
    ThisApp* const app = gMyComputerJQContext ? gMyComputerJQContext->GetThisApp() : nullptr;
    return GiveApp(call, app ? app->CreateJQAppReference() : 0);
}

// Counts only applications that are still referred to: others may stay after each visit of a client.
static int32_t CountOfOpenAppsMadeBy(uint32_t machine)
{
    int32_t count = 0;
    for (ContextListIter each; each.GetContext(); each.NextContext()) {
        const ThisApp* const app = each.GetContext()->GetThisApp();
        count += app && app->maker == machine && app->NumAppRefs();
    }
    return count;
}

static MgErr NewApp(const AppMethodCall& call)
{
    constexpr int32_t kMostOfClient = 1000;
    constexpr auto kMayAskFor = JQContextFlags(0x24000E);
    const bool stays = call.Flag(4, true);
    const std::string name = call.Text(1);
    if (!call.Has(0) && (!stays || name.empty()))
        return kNoErr;
    const auto flags = JQContextFlags((call.Value<uint32_t>(3) & kMayAskFor) | kPrivateContext);
    if (JQContext::SanitizeFlags(flags, false) != flags) {
        PPrintf(call.errorText, "The combination of flags passed in as options are not valid. Look at SanityCheckConceptionFlags for more information");
        return kArgErr;
    }
    uint8_t title[256];
    StdStringToPStr(name, title);
    if (!title[0])
        NewUntitledJQContextName(title, nullptr);
    const bool isNew = !gMyComputerJQContext->FindSibling(title);
    if (isNew && !call.caller.isLocal && CountOfOpenAppsMadeBy(call.caller.machine) >= kMostOfClient) {
        PPrintf(call.errorText, "This client's machine has 1000 applications open. Close some of them first.");
        return kMemErr;
    }
    MgErr err = kNoErr;
    JQContext* context = OpenJQContextUnder(gMyComputerJQContext, title, flags, kContextOpen, false, nullptr, call.Value<int32_t>(2, 1), &err);
    if (!context)
        return err;
    if (isNew)
        context->SetMaker(call.context);
    if (isNew && !call.caller.isLocal && context->GetThisApp())
        context->GetThisApp()->maker = call.caller.machine;
    if (call.context.Flags() & kRemoteDebugContext)  // units of a built library are inside its file
        err = context->CopyBoundFile(call.context);
    if (call.Has(0) && !err)
        err = GiveApp(call, context->GetThisApp() ? context->GetThisApp()->CreateJQAppReference() : 0);
    if (stays && !err)
        err = CodeOf([&] {
            ThisApp* const app = context->GetThisApp();  // null if there is no memory for it
            app ? app->Hold(call.caller) : context->AddAppServerIncDecMethodRefCount();
            return kNoErr;
        });
    (void)CloseJQContextObj(&context);  // the context stays open if others hold it
    return err;
}

static MgErr HoldContext(const AppMethodCall& call)
{
    call.Give(0, call.app.Hold(call.caller));
    return kNoErr;
}

static MgErr LetContextGo(const AppMethodCall& call)
{
    uint32_t left = 0;
    const MgErr err = call.app.LetGo(call.caller, &left);
    call.Give(0, left);
    return err;
}

// -- Names for I/O controls

namespace {

// Gives a client the texts that a tag driver has found. Its device may take long.
class AnswerOfTagDriver final : public MethAsyncRef {
public:
    AnswerOfTagDriver(const AppMethodCall& call, int32_t method)
        : MethAsyncRef(&call.app, kClassApplication, method, 0, nullptr), m_texts(&call.Cell(0).As<LStrArrayHandle>())
    {
    }
    const char* GetClassString() const override { return "AnswerOfTagDriver"; }

    static void Give(uint32_t cookie, MgErr err, LStrArrayHandle* found)
    {
        auto* const answer = static_cast<AnswerOfTagDriver*>(FindByCookie(cookie));
        if (!answer || RemoveAsyncRef(answer->apro, answer))
            return;  // the client no longer waits
        const std::unique_ptr<AnswerOfTagDriver> owned(answer);
        if (!err && answer->IsAwaited())
            std::swap(*found, *answer->m_texts);
        answer->Finish(err, "", nullptr);
    }

private:
    LStrArrayHandle* const m_texts;  // the client's, valid as long as it waits
};

}  // namespace

// ask(IOTextsAnswer) asks the driver, or returns false if there is none. Returns kInProgressErr if the driver was asked, and kNoErr if the
// caller has to answer.
template <class Ask> static MgErr AskDriverFor(const AppMethodCall& call, int32_t method, Ask ask)
{
    if (!call.mayWait)
        return kNoErr;
    auto answer = std::make_unique<AnswerOfTagDriver>(call, method);
    const uint32_t cookie = answer->GetCookie();
    if (!cookie)
        return kMemErr;
    if (!ask([=](MgErr err, LStrArrayHandle* found) { AnswerOfTagDriver::Give(cookie, err, found); }))
        return kNoErr;
    *call.async = answer.get();
    AddAsyncRef(answer.release());
    return kInProgressErr;
}

static MgErr ListIONames(const AppMethodCall& call)
{
    if (!call.Has(0))
        return kArgErr;
    const auto ask = [&](IOTextsAnswer answer) {
        return AskDriverForNames(&call.context, call.Value<LStrHandle>(1), call.Value<LStrHandle>(3), std::move(answer));
    };
    if (const MgErr err = AskDriverFor(call, 2091, ask))
        return err;
    return AppGetIOControlNames(&call.context, call.Value<LStrHandle>(1), call.Value<LStrHandle>(3), &call.Cell(0).As<LStrArrayHandle>());
}

static MgErr DescribeIOName(const AppMethodCall& call)
{
    if (!call.Has(0))
        return kArgErr;
    const auto ask = [&](IOTextsAnswer answer) {
        return AskDriverForAttributes(&call.context, call.Value<LStrHandle>(1), call.Value<LStrHandle>(2), call.Value<LStrHandle>(4),
                                      std::move(answer));
    };
    if (const MgErr err = AskDriverFor(call, 2092, ask))
        return err;
    return AppGetIOControlAttributes(&call.context, call.Value<LStrHandle>(1), call.Value<LStrHandle>(2), call.Value<LStrHandle>(4),
                                     &call.Cell(0).As<LStrArrayHandle>());
}

// -- Units

// Opens a unit, which stays open as long as the caller keeps the reference. If the caller takes no reference, the unit closes after the
// method.
static MgErr OpenKQ(const AppMethodCall& call, const PathRef& path, KQRefOptions options, int32_t result, KQPersistFlags2 marks = KQPersistFlags2())
{
    KQRef* ref = nullptr;
    call.Give(result, 0u);
    const KQRefRequest request{.options = options, .errorText = call.errorText, .client = call.caller};
    const MgErr err = call.app.GetRefByPath(call.app.GetSelfRef(), &path, request, &ref, nullptr);
    if (err || !ref)
        return err;
    if (ref->targetKQ)
        ref->targetKQ->m_persistFlags2 |= marks;
    if (!call.Has(result))
        return KQRefRelease(ref->selfRef);
    call.Give(result, ref->selfRef);
    return kNoErr;
}

// Clients on other machines can't switch off the options that restrict their access.
static KQRefOptions OptionsOf(const AppMethodCall& call, int32_t i)
{
    constexpr KQRefOptions kOnlyLocal = kKQRefNoAccessCheck | kKQRefTrusted | kKQRefAnyKind;
    return KQRefOptions(call.Value<uint32_t>(i) & (call.caller.isLocal ? ~kKQRefPlain : ~kOnlyLocal));
}

static MgErr Instantiate(const AppMethodCall& call) { return OpenKQ(call, call.PathValue(1), kKQRefInstantiates, 0); }

static MgErr OpenSystemKQ(const AppMethodCall& call) { return OpenKQ(call, call.PathValue(1), OptionsOf(call, 2), 0, kKQSystem); }

static MgErr OpenSentKQ(const AppMethodCall& call, const std::string& file)
{
    // The load options that clients may set. The others are for the engine's own loads.
    constexpr uint64_t kOfClients = LoadStateFlags::kNoDialog | LoadStateFlags::kNoProg | LoadStateFlags::kNoWarnings | LoadStateFlags::kNoErrorDialog |
                                    LoadStateFlags::kNoSearch | LoadStateFlags::kSuppressDocMods;
    AutoDSHandle<LStrHandle> buffer(NewLStrFromStdString(file));
    const PathRef path = call.PathValue(3);
    Gexon* unit = nullptr;
    if (const MgErr err = OpenKQFromBuffer(&call.context, buffer, &path, call.Value<int32_t>(4) & int32_t(kOfClients), &unit))
        return err;
    const MgErr err = OpenKQ(call, *unit->m_identity.GetPath(), kKQRefPlain, 1);
    if (err)
        (void)unit->MarkAndPurge(0, 1);
    return err;
}

// Opens a unit by its name, or from the bytes of its file, which a client can send in place of the name.
static MgErr OpenNamedKQ(const AppMethodCall& call)
{
    if (const std::string file = call.Text(2); file.starts_with("RSRC\r\n"))
        return OpenSentKQ(call, file);
    PathRef path = call.PathValue(3);
    if (!path.IsValid() || path.Depth() == 0)
        path = FolderForUnits();
    path.Append(PathRef(call.Text(2), PathRef::kStringUnix));
    return OpenKQ(call, path, OptionsOf(call, 4), 1);
}

// -- Settings

template <bool kOfTarget> static MgErr ReadSetting(const AppMethodCall& call)
{
    const ShortText name(call, 1);
    if (!name.text[0] || !call.Has(2))
        return kArgErr;
    return kOfTarget ? TargetAppGetConfigSettings(call.app.GetSelfRef(), kCfgLStr, name.text, call.Place(2))
                     : call.context.CfgGetDefault(kCfgLStr, call.Text(1).c_str(), call.Place(2));
}

// Returns false if the setting would make the settings file so long that its reading and writing keeps all others waiting.
template <bool kOfTarget> static bool HasRoomFor(const AppMethodCall& call, size_t size)
{
    constexpr size_t kLongest = 64 << 10, kLargestFile = 1 << 20;
    PathRef file(PathRef::kAbsolute);
    Path out = &file;
    FileInfoRec info{};
    if (!(kOfTarget ? CfgGetPrefFilePath(&out) : call.context.GetPrefFilePath(&out)))
        (void)FGetInfo(&file, &info);  // there may be no file yet
    return size <= kLongest && size_t(info.size) + size <= kLargestFile;
}

template <bool kOfTarget> static MgErr WriteSetting(const AppMethodCall& call)
{
    const ShortText name(call, 1);
    if (!name.text[0] || !call.Has(2))
        return kArgErr;
    // Names of a target's settings are cut to 255 characters.
    const std::string setting = kOfTarget ? StdStringFromPStr(name.text) : call.Text(1);
    if (setting.find('\0') != setting.npos)
        return kArgErr;  // the name would be cut at the zero, and stand for another setting than the one checked below
    if (!call.caller.mayBeHost && IsGuardedSetting(setting))
        return kForbiddenErr;
    const std::string value = call.Text(2);
    if (!call.caller.mayBeHost && !HasRoomFor<kOfTarget>(call, setting.size() + value.size())) {
        PPrintf(call.errorText, "The setting is too long, or the settings file is full. Only development hosts may write it.");
        return kForbiddenErr;
    }
    const int32_t inMemoryOnly = call.Value<int32_t>(3);
    return kOfTarget ? TargetAppSetConfigSettings(call.app.GetSelfRef(), kCfgStdString, name.text, &value, inMemoryOnly)
                     : WriteSetting(call.context, setting, value, inMemoryOnly);
}

template <int32_t kNumber> static void Exchange(const AppMethodCall& call, int32_t newValue, int32_t oldValue)
{
    call.Give(oldValue, GetSetting(kNumber));
    if (const int32_t value = call.Value<int32_t>(newValue); call.Has(newValue))
        SetSetting(kNumber, value ? value : 1);
}

static MgErr SetPings(const AppMethodCall& call)
{
    Exchange<329>(call, 1, 2);
    Exchange<330>(call, 3, 4);
    return kNoErr;
}

static MgErr ResolvePath(const AppMethodCall& call)
{
    if (!call.Has(1) || !call.Has(2))
        return kArgErr;
    PathRef path = call.PathValue(1);
    Component<IPaths>::Get().PseudoPathToPath(&path, call.context.TargetLibChain());
    call.Cell(2).PutPath(&path);
    return kNoErr;
}

// -- Others

static MgErr RunCommand(const AppMethodCall& call)
{
    constexpr size_t kLongest = 99;
    const std::string name = call.Text(1);
    if (name.empty() || name.size() > kLongest || !call.Has(2))
        return kArgErr;
    JqVariant* output = nullptr;
    const MgErr err = IntCmds_CallCommand(name.c_str(), call.Value<JqVariant*>(2), call.Has(0) ? &call.Cell(0).As<JqVariant*>() : &output);
    delete output;
    return err;
}

static MgErr DisconnectHost(const AppMethodCall& call)
{
    RTProtocol* const protocol = call.context.GetRTProtocol();
    return protocol && RTProtocolIsListed(protocol) ? RTProtocolDisconnect(protocol, false) : kNoErr;
}

static MgErr GiveVersion(const AppMethodCall& call)
{
    call.Give(0, 0u);
    call.GiveText(1, gMGApp->GetJQEditorVersionStr());
    return kNoErr;
}

static MgErr ShowPanelElsewhere(const AppMethodCall& call) { return call.Value<uint32_t>(1) && call.Value<uint32_t>(2) ? kNotInThisSystemErr : kArgErr; }

namespace {

class WebServerConfAsyncRef final : public MethAsyncRef {
public:
    explicit WebServerConfAsyncRef(ThisApp& app) : MethAsyncRef(&app, kClassApplication, 2327, 0, nullptr) {}
    const char* GetClassString() const override { return "WebServerConfAsyncRef"; }
};

}  // namespace

static MgErr ConfigureWebServer(const AppMethodCall& call)
{
    auto ref = std::make_unique<WebServerConfAsyncRef>(call.app);
    const PathRef path = call.PathValue(1);
    *call.async = ref.get();  // set before the start, since the answer may come at once
    if (const MgErr err = Component<IWebServerModule>::Get().SetConfigFile(call.Has(1) ? &path : nullptr, ref.get())) {
        *call.async = nullptr;
        return err;
    }
    (void)ref.release();
    return kInProgressErr;
}

std::span<const AppMethod> AppContextMethods()
{
    static constexpr AppMethod kTable[] = {
        {2019, "Disconnect the host", Takes<GNullTD>, DisconnectHost, kUsual | kOnlyFromHosts},
        {2022, "Run an internal command", Takes<GetJqVariantTD, GetStringTD, GetJqVariantTD>, RunCommand},
        {2038, "Open a unit by its name", Takes<GNullTD, Out<GetKQObjRefTD>, GetStringTD, GetPathTD, GetuL>, OpenNamedKQ,
         kUsual | kHandsOutRefs | kOnlyFromHosts},
        {2040, "Set the pings", Takes<GNullTD, GetiL, Out<GetiL>, GetiL, Out<GetiL>>, SetPings},
        {2044, "Resolve a path", Takes<GNullTD, GetPathTD, Out<GetPathTD>>, ResolvePath},
        {2050, "Show a panel elsewhere", Takes<GNullTD, GetuL, GetuL, GetuW>, ShowPanelElsewhere},
        {2066, "Open an application", Takes<GetJQObjAppRefTD, GetStringTD>, OpenApp, kUsual | kHandsOutRefs},
        {2069, "New application", Takes<GetJQObjAppRefTD, GetStringTD, GetuL, GetuL, GetBoolTD>, NewApp, kUsual | kHandsOutRefs},
        {2078, "Open the main application", Takes<GetJQObjAppRefTD>, OpenMainApp, kUsual | kHandsOutRefs},
        {2079, "One", Takes<GetuL>, GiveOne<AppMethodCall>},
        {2083, "Read a setting", Takes<GNullTD, GetStringTD, Out<GetStringTD>>, ReadSetting<false>},
        {2091, "List names for I/O", Takes<GetStr1DTD, GetStringTD, GNullTD, GetStringTD>, ListIONames},
        {2092, "Describe a name for I/O", Takes<GetStr1DTD, GetStringTD, GetStringTD, GNullTD, GetStringTD>, DescribeIOName},
        {2106, "Version", Takes<GetuL, Out<GetStringTD>>, GiveVersion},
        {2108, "Write a setting", Takes<GNullTD, GetStringTD, GetStringTD, GetuL>, WriteSetting<false>, kUsual | kMoreFromHosts},
        {2109, "Read a setting of the target", Takes<GNullTD, GetStringTD, Out<GetStringTD>>, ReadSetting<true>},
        {2110, "Write a setting of the target", Takes<GNullTD, GetStringTD, GetStringTD, GetuL>, WriteSetting<true>, kUsual | kMoreFromHosts},
        {2120, "One", Takes<GetuL>, GiveOne<AppMethodCall>},
        {2147, "Hold the context", Takes<GetuL>, HoldContext},
        {2148, "Let the context go", Takes<GetuL>, LetContextGo, kUsual | kMoreFromHosts},
        {2305, "Instantiate a unit", Takes<GetKQObjRefTD, GetPathTD>, Instantiate, kUsual | kHandsOutRefs},
        {2317, "Open a system unit", Takes<GetKQObjRefTD, GetPathTD, GetuL>, OpenSystemKQ, kUsual | kHandsOutRefs},
        {2327, "Configure the web server", Takes<GNullTD, GetPathTD>, ConfigureWebServer, kUsual | kOnlyFromHosts},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &AppMethod::number));
    return kTable;
}
