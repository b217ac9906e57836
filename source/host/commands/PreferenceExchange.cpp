// Sends the preferences to the development host, and applies its changes.
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "context/ContextConfig.h"
#include "context/JQTarget.h"
#include "context/TypedSettings.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "files/manager/ReplaceFile.h"
#include "files/paths/PathFlatten.h"
#include "files/paths/PathFunctions.h"
#include "host/commands/HostCommand.h"
#include "host/commands/Preferences.h"
#include "host/messages/PacketBuilder.h"
#include "loading/containers/ArchiveComponent.h"
#include "net/PacketBlocks.h"
#include "panels/connection/AdoptedSocket.h"
#include "remotecall/ServerConnection.h"
#include "server/NetworkServers.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <cstring>

static constexpr int32_t kServerOn = 206, kServerPort = 207, kServerAccess = 214, kServerIsStrict = 220, kWebServerOn = 229,
                         kPanelAccess = 238;

// -- To the host

static void WritePreferences(PacketBuilder& packet)
{
    constexpr uint32_t kPreferences = 1, kWordsAfter = 3, kFree = 24;
    JQContext* const context = packet.Connection().Context();
    const FlatPreferences flat = FlattenPrefs(context);
    const std::string name = StdStringFromLStr(context->GetConfigLStrOrDefault());
    const uint32_t size = 4 * kWord + flat.entries.size() + (4 + kWordsAfter) * kWord + name.size() + kFree;
    uint8_t* at = packet.MakeTail(size);
    const auto putWord = [&](uint32_t word) { WriteBE32(at, word), at += kWord; };
    const auto putBytes = [&](const std::string& bytes) { std::memcpy(at, bytes.data(), bytes.size()), at += bytes.size(); };
    for (uint32_t word : {1u, kPreferences, flat.count, uint32_t(flat.entries.size())})
        putWord(word);
    putBytes(flat.entries);
    putWord(kWord + name.size());
    putWord(name.size());
    putBytes(name);
    putWord(kWord);  // an empty text, followed by zeros
}

// Builds the packet with the preferences, or one with an error, because the host waits for an answer.
void BuildCfgInfoPacket(PacketBuilder& packet)
{
    if (const MgErr err = CodeOf([&] { WritePreferences(packet); })) {
        packet.SetTailLength(0);
        packet.Header().error = err;
    }
}

// Builds the packet with the folder into which the host puts applications that it builds for this target.
void BuildEmbeddedPath(PacketBuilder& packet)
{
    const ConstPath folder = GetApplicationPathSetting(kApplicationFolderSetting);
    (void)FFlattenPath(folder, packet.MakeTail(FFlattenPath(folder, nullptr)));
}

// -- The servers

static void MoveServer(JQContext* context)
{
    IRemoteCallServer& server = Component<IRemoteCallServer>::Get();
    if (const MgErr err = server.ListeningPort(context) ? server.SetServerStatus(context, true) : kNoErr)
        DBG_REPORT(kDWarn, "The server of remote calls can't change its port: err=" << err);
}

static void SwitchServer(JQContext* context)
{
    const bool on = context->Config().tcpEnabled;
    if (const MgErr err = Component<IRemoteCallServer>::Get().SetServerStatus(context, on))
        DBG_REPORT(kDWarn, "The server of remote calls can't be switched " << (on ? "on" : "off") << ": err=" << err);
}

static MgErr UseWebConfiguration(std::span<const uint8_t> text, bool wasSwitched)
{
    IWebServerModule& server = Component<IWebServerModule>::Get();
    const PathRef file = server.DefaultConfigFile(), current = server.ConfigFile();
    AutoDSHandle<UHandle> old;
    MgErr err = kNoErr;
    if (!file.IsFile() || ReadFileIntoHandle(file, old.Slot(), false) || !std::ranges::equal(std::span(*old.Get(), DSGetHandleSize(old)), text)) {
        err = ReplaceFile(&file, text);
        if (!err && FPathEqual(&file, &current))
            err = server.SetConfigFile(&file, nullptr);
    }
    return !err && wasSwitched ? server.SetStatus(GetSetting(kWebServerToken), nullptr) : err;
}

static void TakeWebConfiguration(std::span<const uint8_t> text, bool wasSwitched)
{
    if (const MgErr err = UseWebConfiguration(text, wasSwitched)) {
        DBG_REPORT(kDWarn, "The web server's configuration can't be changed: err=" << err);
        SetSetting(kWebServerToken, false);
    }
    (void)SaveSetting(kWebServerToken);
}

// -- From the host

namespace {

using Data = std::span<const uint8_t>;

// Reads the sections of the settings one after the other. A wrong length ends the reading; changes read before it remain in force.
class SettingsReader {
public:
    SettingsReader(JQContext* context, Data data) : m_context(context), m_data(data) {}

    void Read()
    {
        for (uint32_t left = ReadWord(); left; left--) {
            const uint32_t kind = ReadWord(), count = ReadWord();
            const Data section = ReadBlock();
            if (kind < 1 || kind > 3) {
                DBG_REPORT(kDWarn, "The host has sent settings of an unknown kind: " << kind);
                return;
            }
            kind == 1 ? ReadPreferences(count, section) : ReadPairs(count, section);
        }
    }

private:
    uint32_t ReadWord()
    {
        OrThrow(m_data.size() < kWord ? kCorruptErr : kNoErr);
        const uint32_t word = ReadBE32(m_data.data());
        m_data = m_data.subspan(kWord);
        return word;
    }
    static Data TakeOne(Data* data)
    {
        Data block;
        OrThrow(TakeBlock(data, &block) ? kNoErr : kCorruptErr);
        return block;
    }
    Data ReadBlock() { return TakeOne(&m_data); }
    Data ReadText()
    {
        Data block = ReadBlock();
        return block.empty() ? block : TakeOne(&block);
    }

    void ReadPreferences(uint32_t count, Data entries);
    void ReadPairs(uint32_t count, Data pairs);
    void TakeServiceName(Data name);
    int32_t ReadPreference(Data* entries);  // returns the preference's index if it was changed, else 0

    JQContext* const m_context;
    Data m_data;
};

}  // namespace

// Reads one preference. The host sends its own default as well, which is ignored: a value is left out of the file only if it is this
// engine's default, since that one counts at the next start.
int32_t SettingsReader::ReadPreference(Data* entries)
{
    OrThrow(entries->size() < kWord ? kCorruptErr : kNoErr);
    const auto index = int32_t(ReadBE32(entries->data()));
    *entries = entries->subspan(kWord);
    const Preference* const preference = IndexToPref(index);
    std::optional<PreferenceValue> value;
    if (!preference)
        (void)TakeOne(entries);
    else if (!ReadPrefValue(entries, *preference, &value))
        OrThrow(kCorruptErr);
    (void)TakeOne(entries);
    return value && ChangePreference(*preference, m_context, *value) ? index : 0;
}

void SettingsReader::ReadPreferences(uint32_t count, Data entries)
{
    std::vector<int32_t> changed;
    for (; count && !entries.empty(); count--)
        changed.push_back(ReadPreference(&entries));
    if (count || !entries.empty())
        DBG_REPORT(kDWarn, "RTEmbConnection::FinishSetCfgInfo: extraSz != bytesRead");
    if (std::ranges::count(changed, kServerOn))
        SwitchServer(m_context);
    else if (std::ranges::count(changed, kServerPort))
        MoveServer(m_context);
    if (std::ranges::count(changed, kServerAccess) || std::ranges::count(changed, kServerIsStrict))
        TSHandleACLChange(m_context);
    if (std::ranges::count(changed, kPanelAccess))
        FindRightsOfPanelClients();
    TakeServiceName(ReadText());
    const int32_t measures = ReadWord() != 0;
    // A setting of the engine, not of the host's application; if it can't be saved, it holds for this run.
    (void)CfgWrite(kCfgBool, CfgToken(kMeasureLoadSetting), &measures);
    SetRTTargetCPULoadMonitoringEnabledState(measures);
    if (const Data text = ReadText(); !text.empty())
        TakeWebConfiguration(text, std::ranges::count(changed, kWebServerOn));
}

void SettingsReader::TakeServiceName(Data name)
{
    if (name.empty())
        return;
    const LStrHandle text = NewLStrFromStdString({name.begin(), name.end()});
    (void)WriteSetting(*m_context, CfgToken(kServiceNameSetting), text);
    m_context->SetServiceName(text);
}

void SettingsReader::ReadPairs(uint32_t count, Data pairs)
{
    DBG_REPORT(kDPrintf, "N KeyVal = " << count);
    for (; count; count--) {
        const Data key = TakeOne(&pairs), value = TakeOne(&pairs);
        const AutoDSHandle<LStrHandle> text(NewLStrFromStdString({value.begin(), value.end()}));
        if (const MgErr err = WriteSetting(*m_context, {key.begin(), key.end()}, text.Get()))
            DBG_REPORT(kDWarn, "A setting of the host can't be kept: err=" << err);
    }
}

void FinishSetCfgInfo(HostCommand& command)
{
    // Copied, because the next message may replace the data while a server starts.
    const std::vector<uint8_t> data(command.Data().begin(), command.Data().end());
    SettingsReader(command.Context(), data).Read();
}
