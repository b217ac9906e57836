#include "host/commands/Preferences.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/Settings.h"
#include "context/ContextConfig.h"
#include "context/JQContext.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/paths/PathFlatten.h"
#include "net/PacketBlocks.h"
#include "server/AccessSettings.h"
#include "text/streams/Endianizer.h"
#include "text/streams/InputBuf.h"
#include "text/strings/StringUtils.h"
#include <algorithm>


using Texts = std::vector<std::string>;

struct Preference {
    enum Kind : uint8_t { kContextNumber, kContextAccess, kNumber, kAccess, kPath };

    int32_t index;
    int32_t token;  // CfgToken has the name for it
    Kind kind;
    int32_t ContextConfig::* number = nullptr;
    ServerAccess ContextConfig::* access = nullptr;
    AccessListKind listKind = AccessListKind::kHosts;
};

static constexpr Preference kPreferences[] = {
    {206, 178, Preference::kContextNumber, &ContextConfig::tcpEnabled},
    {207, 179, Preference::kContextNumber, &ContextConfig::tcpPort},
    {209, 183, Preference::kContextNumber, &ContextConfig::kqCallsEnabled},
    {210, 184, Preference::kContextNumber, &ContextConfig::kqPropertiesEnabled},
    {212, 186, Preference::kContextNumber, &ContextConfig::controlPropertiesEnabled},
    {211, 185, Preference::kContextNumber, &ContextConfig::appPropertiesEnabled},
    {214, 181, Preference::kContextAccess, nullptr, &ContextConfig::tcp},
    {220, 180, Preference::kContextNumber, &ContextConfig::tcpParanoid},
    {222, 182, Preference::kContextAccess, nullptr, &ContextConfig::kq, AccessListKind::kUnits},
    {229, 208, Preference::kNumber},
    {238, 209, Preference::kAccess},
    {246, 210, Preference::kAccess, nullptr, nullptr, AccessListKind::kUnits},
    {254, 233, Preference::kAccess},
    {263, 235, Preference::kPath},
    {264, 236, Preference::kNumber},
    {265, 237, Preference::kPath},
    {266, 238, Preference::kNumber},
    {192, 192, Preference::kNumber},
};

std::span<const Preference> GetPrefsToSend() { return kPreferences; }

const Preference* IndexToPref(int32_t index)
{
    const auto found = std::ranges::find(kPreferences, index, &Preference::index);
    if (found != std::end(kPreferences))
        return &*found;
    DBG_REPORT(kDWarn, "IndexToPref: Unsupported tokenIndex.");
    return nullptr;
}

// -- As bytes

static void AppendWord(std::string* to, uint32_t word)
{
    uint8_t bytes[kWord];
    WriteBE32(bytes, word);
    to->append(bytes, bytes + kWord);
}

namespace {

struct Flattener {
    std::string operator()(int32_t number) const
    {
        std::string flat;
        AppendWord(&flat, uint32_t(number));
        return flat;
    }
    std::string operator()(const Texts& texts) const
    {
        std::string strings, flat;
        for (const std::string& text : texts)
            strings += char(text.size()) + text;
        AppendWord(&flat, uint32_t(strings.size()));
        AppendWord(&flat, uint32_t(texts.size()));
        return flat + strings;
    }
    std::string operator()(const PathRef& path) const
    {
        std::string flat(FFlattenPath(&path, nullptr), '\0');
        (void)FFlattenPath(&path, flat.data());
        return flat;
    }
};

}  // namespace

static std::string Flat(const PreferenceValue& value) { return std::visit(Flattener(), value); }

// -- Reading

static std::optional<PreferenceValue> AccessValue(OrNull<const AccessSetting*> setting, bool isDefault)
{
    return setting ? std::optional<PreferenceValue>(CPStrTexts(isDefault ? setting->defaultRules : setting->rules)) : std::nullopt;
}

std::optional<PreferenceValue> ReadPreference(const Preference& preference, JQContext* context, PreferenceOf which)
{
    const bool isDefault = which == PreferenceOf::kDefault;
    const ContextConfig& config = isDefault ? gContextConfigDefaults : context->Config();
    switch (preference.kind) {
    case Preference::kContextNumber: return config.*preference.number;
    case Preference::kContextAccess: return CPStrTexts((config.*preference.access).patterns);
    case Preference::kNumber: {
        const SettingId id = *SettingId::ByNumber(preference.token);
        return isDefault ? GetDefaultSetting(id) : GetSetting(id);
    }
    case Preference::kAccess: return AccessValue(GetAccessSetting(preference.token), isDefault);
    case Preference::kPath: return isDefault ? PathRef(PathRef::kAbsolute) : *GetApplicationPathSetting(preference.token);
    }
    return std::nullopt;
}

// -- Changing

static ConfigManager* SettingsOf(const Preference& preference, const JQContext* context)
{
    return preference.kind == Preference::kContextNumber || preference.kind == Preference::kContextAccess ? context->Settings() : GetConfigManager();
}

static void Save(const Preference& preference, const JQContext* context, QuadChar type, const void* value, bool isDefault)
{
    const std::string name = CfgToken(preference.token);
    ConfigManager* const settings = SettingsOf(preference, context);
    if (const MgErr err = settings ? settings->Save(type, name, value, isDefault) : kConfigNotSetErr)
        DBG_REPORT(kDWarn, "The setting " << name.c_str() << " can't be saved, and is lost when the engine ends: err=" << err);
}

static void ChangeContextNumber(const Preference& preference, JQContext* context, int32_t value)
{
    context->Config().*preference.number = value;
    const bool isPort = preference.number == &ContextConfig::tcpPort;
    // Other contexts always save their port, so that they don't all get the default one.
    const bool hasDefault = !isPort || context == gMyComputerJQContext;
    Save(preference, context, isPort ? kCfgI32 : kCfgBool, &value, hasDefault && value == gContextConfigDefaults.*preference.number);
}

static void ChangePath(const Preference& preference, const JQContext* context, const PathRef& path)
{
    *GetApplicationPathSetting(preference.token) = path;
    Save(preference, context, kCfgPath, &path, !path.Depth());
}

static void ChangeAccess(const Preference& preference, JQContext* context, const Texts& texts)
{
    MgErr err = kArgErr;
    if (preference.kind == Preference::kContextAccess) {
        ServerAccess& access = context->Config().*preference.access;
        err = StoreAppAccessList(texts, preference.listKind, {preference.token, context->Settings()}, &access.patterns, &access.list,
                                 (gContextConfigDefaults.*preference.access).patterns);
    } else if (AccessSetting* const setting = GetAccessSetting(preference.token)) {
        err = StoreAppAccessList(texts, preference.listKind, preference.token, &setting->rules, nullptr, setting->defaultRules);
    }
    if (err)
        DBG_REPORT(kDWarn, "The access list " << CfgToken(preference.token).c_str() << " can't be changed: err=" << err);
}

bool ChangePreference(const Preference& preference, JQContext* context, const PreferenceValue& value)
{
    const auto old = ReadPreference(preference, context, PreferenceOf::kNow);
    const bool isOther = !old || Flat(*old) != Flat(value);
    const ConfigManager* const settings = SettingsOf(preference, context);
    if (!isOther && !(settings && settings->IsUnsaved(CfgToken(preference.token))))
        return false;
    switch (preference.kind) {
    case Preference::kContextNumber: ChangeContextNumber(preference, context, std::get<int32_t>(value)); break;
    case Preference::kNumber: {
        const SettingId id = *SettingId::ByNumber(preference.token);
        SetSetting(id, std::get<int32_t>(value));
        if (preference.token != kWebServerToken)
            (void)SaveSetting(id);  // if it can't be saved, the setting still holds for this run
        break;
    }
    case Preference::kPath: ChangePath(preference, context, std::get<PathRef>(value)); break;
    default: ChangeAccess(preference, context, std::get<Texts>(value));
    }
    return isOther;
}

// -- On the wire

void WritePrefValue(std::string* flatInOut, const std::optional<PreferenceValue>& value)
{
    const std::string flat = Flat(value.value_or(0));
    AppendWord(flatInOut, uint32_t(flat.size()));
    *flatInOut += flat;
}

static std::optional<PreferenceValue> ReadTexts(std::span<const uint8_t> data)
{
    Texts texts;
    if (data.size() == kWord)
        return texts;
    if (data.size() < 2 * kWord || ReadBE32(data.data()) != data.size() - 2 * kWord)
        return std::nullopt;
    const uint32_t count = ReadBE32(&data[kWord]);
    data = data.subspan(2 * kWord);
    while (!data.empty()) {
        const uint32_t length = data[0];
        if (data.size() <= length)
            return std::nullopt;
        texts.emplace_back(data.begin() + 1, data.begin() + 1 + length);
        data = data.subspan(1 + length);
    }
    return texts.size() == count ? std::optional<PreferenceValue>(texts) : std::nullopt;
}

static std::optional<PreferenceValue> ReadPath(std::span<const uint8_t> data)
{
    std::optional<PreferenceValue> path;
    MemInputBuf buffer(data.data(), data.size());
    if (CodeOf([&] { path = PathRef(&buffer, GetNonSwappingEndianizer()); }))
        return std::nullopt;
    return path;
}

bool ReadPrefValue(std::span<const uint8_t>* dataInOut, const Preference& preference, std::optional<PreferenceValue>* value)
{
    value->reset();
    std::span<const uint8_t> flat;
    if (!TakeBlock(dataInOut, &flat))
        return false;
    if (flat.empty())
        return true;
    switch (preference.kind) {
    case Preference::kContextNumber:
    case Preference::kNumber:
        if (flat.size() == kWord)
            *value = int32_t(ReadBE32(flat.data()));
        break;
    case Preference::kPath: *value = ReadPath(flat); break;
    default: *value = ReadTexts(flat);
    }
    return value->has_value();
}

FlatPreferences FlattenPrefs(JQContext* context)
{
    constexpr int32_t kNone = -1;
    FlatPreferences flat = {};
    for (const Preference& preference : GetPrefsToSend()) {
        const auto value = ReadPreference(preference, context, PreferenceOf::kNow);
        if (!value || Flat(*value) == Flat(kNone))
            continue;
        AppendWord(&flat.entries, uint32_t(preference.index));
        WritePrefValue(&flat.entries, value);
        WritePrefValue(&flat.entries, ReadPreference(preference, context, PreferenceOf::kDefault));
        flat.count++;
    }
    return flat;
}
