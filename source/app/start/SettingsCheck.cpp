/*
 * Compares the settings file with the names that the engine knows and tells the user what will
 * have no effect. TellOfUnknownSettings loads the file, gathers its sections and keys, and passes
 * them to TellOfNames, which either suggests a similar known name or lists the name among the
 * ignored ones. The other two public functions explain why no program starts. Both rely on
 * StartsOthers, because other settings may start programs as well.
 */
#include "app/start/SettingsCheck.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "config/IniFile.h"
#include "config/Settings.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "diagnostics/DebugTools.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <array>
#include <cctype>
#include <iterator>
#include <numeric>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

using Names = std::vector<std::string>;

// Settings that the table lacks: paths, texts, lists, and those that are read only where they are used. Add
// new ones here.
static constexpr const char* kTextSettings[] = {
    "AliasFilePath", "AutoLaunchApps", "AutoLaunchKQs", "DebugDlgSkipList", "DebugLogSkipList", "DWarnLogPath", "FailureReportAddress", "JQRTStartUpFolder",
    "JQTargets", "libdir", "maxKQSizeForMemoryUncompress", "QUORMEXRTDir", "RTDownloadErrorList", "RTTarget.KQPath", "RTTarget.StartupKQs",
    "skipSCCFolders", "statusLogPath", "WebServer.ConfigFilePath",
    "CDIntervalTicks", "indicatorConstantsEnabled", "RTMutexOptTableHeightLog2", "RTMutexOptTableWidthLog2",
};

// The engine knows these, but they have no effect, which users would otherwise find out by trying.
static const Names kWithoutEffect = {"workingDir", "codeGenDir", "WebServer.ImageFormat", "RemotePanel.NetLoadItems", "NoTypeBanner"};

// The parameter is an unsigned char because tolower is undefined for negative values, which a
// plain char may have for letters beyond ASCII.
static std::string LowerCase(std::string text)
{
    std::ranges::transform(text, text.begin(), [](unsigned char c) { return char(tolower(c)); });
    return text;
}

// Joins the names from the list above, the settings table and the numbered tokens. Duplicates do
// no harm, since the result is only searched.
static Names KnownSettings()
{
    // Must not be less than the highest token number, or settings with higher numbers are reported
    // as unknown unless another source has them.
    constexpr int32_t kNumbers = 600;
    Names names(std::begin(kTextSettings), std::end(kTextSettings));
    for (const SettingEntry& entry : kSettings)
        if (!entry.name.empty())
            names.emplace_back(entry.name);
    for (int32_t number = 1; number <= kNumbers; number++)
        names.push_back(CfgToken(number));
    return names;
}

// Returns how many letters must be typed, left out or changed to turn one name into the other.
static size_t Distance(std::string_view one, std::string_view other)
{
    // After each round, row[k] is the distance between the letters of `one` used so far and the
    // first k letters of `other`. Before the first round no letter is used, so row[k] is k: all k
    // letters must be typed.
    std::vector<size_t> row(other.size() + 1);
    std::iota(row.begin(), row.end(), size_t(0));
    for (size_t i = 0; i < one.size(); i++) {
        // Keeps the previous round's value to the upper left, which the inner loop would otherwise
        // overwrite before using it.
        size_t corner = std::exchange(row[0], i + 1);
        for (size_t k = 0; k < other.size(); k++) {
            const size_t changed = corner + (one[i] != other[k]);
            corner = row[k + 1];
            // The cheapest of three ways: change or keep the letter, type other[k], or leave out
            // one[i]. For "ab" and "b" the row starts as 0, 1, becomes 1, 1 after "a" and 2, 1
            // after "b", so the distance is 1.
            row[k + 1] = std::min({changed, row[k] + 1, row[k + 1] + 1});
        }
    }
    return row.back();
}

// Returns the most similar known name, or an empty text if none is similar.
static std::string NearestName(const std::string& name, const Names& known)
{
    const std::string wanted = LowerCase(name);
    constexpr size_t kShort = 4;  // two swapped letters count as two changes
    // One more than the number of changes allowed, because the test below is strict. Names of up
    // to 3 letters may differ by 1 change, those of 4 to 11 letters by 2, and those of 12 letters
    // by 3.
    size_t least = (wanted.size() < kShort ? 1 : std::max<size_t>(wanted.size() / 4, 2)) + 1;
    std::string nearest;
    for (const std::string& each : known) {
        const std::string candidate = LowerCase(each);
        // A name without its prefix counts as one change, however long the prefix is. So
        // "StartupKQs" leads to "RTTarget.StartupKQs", although 9 characters are missing.
        const bool lacksItsBeginning = candidate.ends_with("." + wanted);
        const size_t distance = lacksItsBeginning ? 1 : Distance(wanted, candidate);
        // Of equally similar names the first one wins, so the order in KnownSettings matters.
        if (distance < least) {
            least = distance;
            nearest = each;
        }
    }
    return nearest;
}

// Ignores case, so a name that differs from a known one only in its capitals isn't reported.
static bool IsIn(const Names& names, const std::string& name)
{
    return std::ranges::any_of(names, [&](const std::string& each) { return StdStringEqualNoCase(each, name); });
}

constexpr size_t kMost = 20;  // report no more names than this: the whole file may belong to another program

// Takes a copy because it shortens the list. Names beyond the limit are dropped without a note.
static std::string ListOf(Names names)
{
    names.resize(std::min(names.size(), kMost));
    std::string list;
    JoinStdStrings(names, ", ", &list);
    return list;
}

// Gives each likely misspelling a warning of its own and collects all other unknown names in one
// message.
static void TellOfNames(const std::string& file, const char* what, const Names& found, const Names& known)
{
    Names others;
    for (const std::string& name : found) {
        if (IsIn(known, name))
            continue;
        // Once 20 names without a similar one have been found, the search stops and the rest are
        // just collected. This avoids comparing every name of a foreign file with all known ones.
        const std::string meant = others.size() < kMost ? NearestName(name, known) : "";
        if (meant.empty())
            others.push_back(name);
        else
            TellUser(file + " has a " + what + " " + name + ", which the engine doesn't know. Is " + meant + " meant?", kDWarn);
    }
    if (!others.empty())
        TellUser(file + " has " + what + "s that the engine ignores. Perhaps programs read them: " + ListOf(others), kDPrintf);
}

// Throws if the section can't be determined, as SettingsFile does for the path, so the public
// functions that use them can throw too.
static std::string SettingsSection()
{
    AutoDSHandle<LStrHandle> name;
    OrThrow(GetConfigManager()->GetHostPrefsSection(name.Slot()));
    return StdStringFromLStr(name);
}

static PathRef SettingsFile()
{
    PathRef file(PathRef::kAbsolute);
    Path out = &file;
    OrThrow(CfgGetPrefFilePath(&out));
    return file;
}

void TellOfUnknownSettings()
{
    const PathRef path = SettingsFile();
    const std::string file = path.ToString(PathRef::kStringDisplay), section = SettingsSection();
    const IniFileHolder ini(OrThrow(IniNew(false)));
    IniSetReadFlags(ini.get(), kIniReadLoose);
    if (IniLoadFile(ini.get(), path.ToString(PathRef::kStringUnix).c_str()))
        return;  // the file doesn't exist, or its reader has already reported the error
    // The name under which the reader offers keys that stand before the first section line. It is
    // no real section, so it is left out of `sections`.
    constexpr std::string_view kAboveSections = "(null)";
    Names sections;
    std::string_view name;
    for (int32_t i = 1; IniGetSectionAt(ini.get(), i, &name); i++)
        if (name != kAboveSections)
            sections.emplace_back(name);
    // Each name is copied into a string, because the next call overwrites the shared view.
    const auto keysIn = [&](std::string_view in) {
        Names keys;
        for (int32_t i = 1; IniGetKeyAt(ini.get(), in, i, &name); i++)
            keys.emplace_back(name);
        return keys;
    };
    const Names keys = keysIn(section), above = keysIn(kAboveSections);
    Names idle;
    std::ranges::copy_if(keys, std::back_inserter(idle), [](const std::string& key) { return IsIn(kWithoutEffect, key); });
    if (!idle.empty())
        TellUser(file + " has settings that the engine doesn't use: " + ListOf(idle), kDWarn);
    if (!sections.empty() && !above.empty())  // a file without any section is read as if it began with the right one
        TellUser(file + " has settings above its first section, where they have no effect. Move them below the line [" + section + "]: " + ListOf(above), kDWarn);
    // Only one section is known here, so any other is reported: as a misspelling if it is similar,
    // otherwise as ignored.
    TellOfNames(file, "section", sections, {section});
    if (const Names known = KnownSettings(); !std::ranges::all_of(keys, [&](const std::string& key) { return IsIn(known, key); }))
        TellOfNames(file, "setting", keys, known);
}

// Returns whether at least one of these settings can be read and isn't empty. An error while
// reading counts as not set.
static bool StartsOthers()
{
    std::string value;
    return std::ranges::any_of(std::to_array({"RTTarget.StartupKQs", "AutoLaunchKQs", "AutoLaunchApps", "JQRTStartUpFolder"}),
                               [&](const char* name) { return !CfgGetDefault(kCfgStdString, name, &value) && !value.empty(); });
}

void TellOfBadSetting(const std::string& name, const std::string& explanation)
{
    // A bad launch setting matters more when nothing else starts a program, so only then is the
    // consequence added.
    const bool isMissed = name == CfgToken(kLaunchAppSetting) && !StartsOthers();
    TellUser(explanation + (isMissed ? ". So no program starts" : ""), kDWarn);
}

void TellWhyNoProgramStarts()
{
    const std::string setting = CfgToken(kLaunchAppSetting), program = CfgToken(kApplicationPathSetting);
    const std::string file = SettingsFile().ToString(PathRef::kStringDisplay);
    std::string value;
    // Speaks up only if the launch setting is absent. With an explicit False the read succeeds,
    // and the function stays silent because the user has chosen this.
    if (CfgGetDefault(kCfgStdString, setting, &value) != kConfigNotSetErr || StartsOthers())
        return;  // if its value is bad or can't be read, the user has been told of it
    TellUser("No program starts, because " + file + " doesn't contain " + setting + ". Set it to True to start the program that " + program +
                 " names, or to False if none should start", kDPrintf);
}
