/*
 * Parses error-code files line by line and keeps their texts in three maps: texts by family and
 * code, display names by family, and the codes of each family in the order they came. The nested
 * Reader walks through one file and passes what it finds to AddFamily and AddCode, which merge
 * repeated entries instead of replacing them. The queries mostly go through the families in the
 * order of their names and look up the code in each.
 */
#include "diagnostics/errors/ErrorCodeCache.h"
#include "core/DebugStream.h"
#include "core/MGAppInterface.h"
#include "files/manager/AutoFile.h"
#include "files/resources/ResourceManager.h"
#include <algorithm>
#include <charconv>
#include <new>
#include <optional>
#include <string_view>

using std::string;
using std::string_view;

static constexpr string_view kSpaces = " \n\t";

static string_view Trim(string_view text)
{
    const size_t begin = text.find_first_not_of(kSpaces);
    return begin == text.npos ? string_view() : text.substr(begin, text.find_last_not_of(kSpaces) - begin + 1);
}

// The families in a file follow one another. Attributes that one leaves out are taken from the family before
// it.
class ErrorCodeCache::Reader {
public:
    // The reader works on views into the text, so the text must outlive it.
    Reader(ErrorCodeCache& cache, string_view text) : m_cache(cache), m_rest(text) {}

    bool Read()  // returns false if a part of it was malformed
    {
        if (!ReadHeader())
            return true;  // another kind of file
        while (const auto line = NextLine()) {
            if (line->starts_with("</fqdocument>"))
                break;
            ReadElement(*line);
        }
        return m_wellFormed;
    }

private:
    std::optional<string_view> NextLine()
    {
        if (m_rest.empty())
            return std::nullopt;
        const size_t end = std::min(m_rest.find_first_of("\r\n"), m_rest.size());
        // A line may end in \n, \r or \r\n, and the last one may have no end at all; the min below
        // then keeps the removal within the text.
        const string_view line = m_rest.substr(0, end);
        m_rest.remove_prefix(m_rest.substr(end).starts_with("\r\n") ? end + 2 : std::min(end + 1, m_rest.size()));
        // What follows a zero byte in a line is dropped.
        return line.substr(0, line.find('\0'));
    }

    bool ReadHeader()
    {
        constexpr string_view kHeader = "<?XML Version=\"1.0\"";
        // Separate declarators are evaluated from left to right, so these really are the first and
        // the second line.
        const auto first = NextLine(), second = NextLine();
        return first && second && second->starts_with("<fqdocument>") &&
               PathRef::StringsEqual(string(first->substr(0, kHeader.size())), string(kHeader), kIgnoreCase);
    }

    void ReadElement(string_view line)
    {
        constexpr string_view kError = "<fqerror code=\"";
        // A tag counts only at the very start of a line. Any other line between elements, even an
        // empty one, makes the file malformed, but reading goes on and the remaining entries are
        // still added.
        if (line.starts_with(kError))
            ReadError(Trim(line.substr(kError.size())));
        else if (line.starts_with("<fqcomment>"))
            ReadComment();
        else
            m_wellFormed = false;
    }

    void ReadError(string_view number)
    {
        int32_t code = 0;
        // from_chars stops at the first character that isn't part of the number, so the rest of
        // the tag needs no removal: from 42"> it takes 42.
        const bool hasCode = std::from_chars(number.data(), number.data() + number.size(), code).ec == std::errc();
        string text;
        bool isFirst = true;
        auto line = NextLine();
        for (; line && !line->starts_with("</fqerror>"); line = NextLine()) {
            // A flag is needed here because text.empty() would also be true after an empty first
            // line, whose line break would then be lost.
            text.append(isFirst ? "" : "\n").append(*line);
            isFirst = false;
        }
        // If the end tag is missing, the loop has used up the rest of the file, and nothing of
        // this element is added.
        if (!line || !hasCode) {
            m_wellFormed = false;
            return;
        }
        // If the text is blank, the search returns npos, and npos + 1 is 0, so the text becomes
        // empty.
        text.resize(text.find_last_not_of(kSpaces) + 1);
        // Codes that stand before any named family go to the default family.
        if (m_family.empty())
            m_cache.AddDefaultFamily();
        m_cache.AddCode(m_family.empty() ? m_cache.m_defaultFamily : m_family, code, text);
    }

    void ReadComment()
    {
        constexpr string_view kFamily = "<fqfamily ";
        for (auto line = NextLine(); line && !line->starts_with("</fqcomment>"); line = NextLine())
            if (line->starts_with(kFamily))
                ReadFamily(line->substr(kFamily.size()));
    }

    void ReadFamily(string_view attributes)
    {
        for (;;) {
            // Without an equals sign all three searches give npos, because a search that starts at
            // npos finds nothing. Each round takes one attribute up to its closing quote; Trim
            // then removes the space before the next name.
            const size_t equals = attributes.find('='), open = attributes.find('"', equals),
                         close = open == attributes.npos ? open : attributes.find('"', open + 1);
            if (equals == attributes.npos || close == attributes.npos)
                break;
            const string_view name = Trim(attributes.substr(0, equals)), value = attributes.substr(open + 1, close - open - 1);
            if (name == "familyname")
                m_family = value;
            else if (name == "displayname")
                m_displayName = value;
            attributes.remove_prefix(close + 1);
        }
        // m_family and m_displayName are not reset between families, which is how omitted
        // attributes carry over.
        m_cache.AddFamily(m_family, m_displayName);
    }

    ErrorCodeCache& m_cache;
    string_view m_rest;
    string m_family, m_displayName;
    bool m_wellFormed = true;
};

ErrorCodeCache::ErrorCodeCache(string defaultFamily, string codeSeparator, string displayNameSeparator)
    : m_codeSeparator(std::move(codeSeparator)), m_displayNameSeparator(std::move(displayNameSeparator)),
      m_defaultFamily(std::move(defaultFamily))
{
}

static bool ReadFile(const PathRef& path, string* text)
{
    AutoFile file;
    int32_t size = 0;
    if (FMOpen(file.Slot(), &path, kFMReadOnly, kFMDenyNone))
        return false;
    MgErr err = FGetEOF(file, &size);
    text->resize(err ? 0 : size);
    if (!err)
        err = FMRead(file, size, nullptr, text->data());
    return !err;
}

ErrorCodeCache::ReadStatus ErrorCodeCache::ReadErrorFiles(const std::vector<PathRef>& paths)
{
    ReadStatus status = kAllRead;
    for (const PathRef& path : paths)
        try {
            string text;
            // Once memory has run out no more files are read, so a later file can't replace this
            // status. Entries added before that stay in the cache, and it is up to the caller to
            // clear them.
            if (status == kMemoryShort)
                break;
            if (!ReadFile(path, &text))
                status = kFileUnreadable;
            else if (!Reader(*this, text).Read())
                status = kMalformed;
        } catch (const std::exception&) {
            status = kMemoryShort;
        }
    return status;
}

void ErrorCodeCache::AddCode(const string& family, int32_t code, const string& text)
{
    const auto [entry, isNew] = m_texts.try_emplace({family, code}, text);
    // If a family has the code already, the new text is put behind the old one with the separator
    // between them.
    if (!isNew)
        entry->second += m_codeSeparator + text;
    m_familyCodes.emplace(family, code);
}

void ErrorCodeCache::AddFamily(const string& familyOrNone, const string& displayNameOrNone)
{
    const auto [entry, isNew] = m_families.try_emplace(familyOrNone, displayNameOrNone);
    // A family that comes again with another display name shows both: "A" and then "B" give "A, B"
    // if the separator is a comma and a space.
    if (!isNew && entry->second != displayNameOrNone)
        entry->second += m_displayNameSeparator + displayNameOrNone;
}

void ErrorCodeCache::AddDefaultFamily()
{
    constexpr int32_t kOtherErrors = 1500;
    if (m_families.contains(m_defaultFamily))
        return;
    string displayName;
    // The display name comes from the application's resources. Without an application, or if the
    // text can't be read or is empty, the family's own name serves.
    if (!gMGApp || RGetStringToStdString(gMGApp->GetJQRsrcFileRefNum(), &displayName, kOtherErrors) || displayName.empty())
        displayName = m_defaultFamily;
    m_families.emplace(m_defaultFamily, displayName);
}

void ErrorCodeCache::SetCodeText(int32_t code, const string& text)
{
    bool isKnown = false;
    for (const auto& [family, displayName] : m_families)
        if (const auto known = m_texts.find({family, code}); known != m_texts.end()) {
            known->second = text;
            isKnown = true;
        }
    // A code that no family has is added to the default family, so the text can be found in any
    // case.
    if (isKnown)
        return;
    AddDefaultFamily();
    AddCode(m_defaultFamily, code, text);
}

void ErrorCodeCache::Clear()
{
    // The maps must be emptied together, because GetCodesInFamily expects a text for each code
    // listed in m_familyCodes.
    m_texts.clear();
    m_families.clear();
    m_familyCodes.clear();
}

int32_t ErrorCodeCache::CountFamiliesWithCode(int32_t code) const
{
    return int32_t(std::ranges::count_if(m_families, [&](const auto& family) { return m_texts.contains({family.first, code}); }));
}

string ErrorCodeCache::GetCodeText(int32_t code) const
{
    string joined;
    for (const auto& [family, displayName] : m_families)
        if (const auto found = m_texts.find({family, code}); found != m_texts.end())
            joined += (joined.empty() ? "" : m_codeSeparator) + found->second;
    return joined;
}

std::vector<string> ErrorCodeCache::GetFamilyDisplayNames() const
{
    std::vector<string> names;
    for (const auto& [family, displayName] : m_families)
        names.push_back(displayName);
    return names;
}

string ErrorCodeCache::GetFamilyName(const string& displayName) const
{
    // If several families share the display name, the first in the order of family names is
    // returned.
    for (const auto& [family, display] : m_families)
        if (display == displayName)
            return family;
    DBG_REPORT(kDWarn, "No such family display name");
    return {};
}

ErrorCodeCache::CodeTexts ErrorCodeCache::GetCodesInFamily(const string& family) const
{
    CodeTexts codes;
    // A multimap keeps equal keys in the order of insertion, which gives the promised order. at()
    // finds each text because AddCode stores the text before it lists the code.
    for (auto [entry, end] = m_familyCodes.equal_range(family); entry != end; ++entry)
        codes.emplace_back(entry->second, m_texts.at({family, entry->second}));
    return codes;
}
