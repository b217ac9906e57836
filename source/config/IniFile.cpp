/*
 * Compares, hashes and copies names and texts, and carries out the lookups and changes that
 * callers make on an IniFile. Lookups go through FindSection and FindKey, which trim the given
 * names and return pointers into the lists of sections and keys; Give then hands out a view of the
 * text found. Changes check the given names and copy texts before they touch the lists, so that a
 * lack of memory during the copying leaves the content as it was. All of them work on
 * ini->content, which IniParse replaces as a whole.
 */
#include "config/IniData.h"
#include <cstring>
#include <new>

std::string_view TrimIniBlanks(std::string_view text)
{
    while (!text.empty() && IsIniBlank(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && IsIniBlank(text.back()))
        text.remove_suffix(1);
    return text;
}

// Hashes four bytes at a time, and ignores case: upper and lower case letters differ in one bit, which is set in all bytes.
uint32_t HashIniName(std::string_view name)
{
    uint32_t hash = uint32_t(name.size());
    auto add = [&hash](uint32_t word) {
        hash = (hash ^ (word | 0x20202020)) * 0x9E3779B1;
        hash ^= hash >> 15;
    };
    for (; name.size() >= 4; name.remove_prefix(4)) {
        // The bytes are taken in the machine's own order, so hashes can differ between platforms
        // and must not be stored. memcpy works at any alignment of the name.
        uint32_t word;
        std::memcpy(&word, name.data(), 4);
        add(word);
    }
    for (char c : name)
        add(uint8_t(c));
    // Some characters that aren't letters differ in the same bit: "[a" and "{a" give the same
    // hash. Equal hashes still need SameIniName to decide.
    return hash;
}

// Folds ASCII letters to upper case. The unsigned result sorts bytes above 0x7F behind ASCII, and
// "_" behind the letters.
static constexpr uint8_t FoldIniChar(char c) { return uint8_t(c - (c >= 'a' && c <= 'z' ? 'a' - 'A' : 0)); }

bool SameIniName(std::string_view a, std::string_view b)
{
    // Names that are the same here must also have the same hash in HashIniName, so a change to the
    // folding concerns both.
    return a == b || std::ranges::equal(a, b, {}, FoldIniChar, FoldIniChar);
}

bool IniNameLess(std::string_view a, std::string_view b)
{
    // Compares character by character, not by number: "Line10" comes before "Line9".
    return std::ranges::lexicographical_compare(a, b, {}, FoldIniChar, FoldIniChar);
}

IniText IniText::CopyOf(std::string_view text)
{
    IniText copy;
    copy.AppendCopy(text);
    return copy;
}

// Doubles the memory when it is full, since a long value may come in many pieces.
void IniText::AppendCopy(std::string_view part)
{
    const size_t size = m_text.size() + part.size();
    if (size > m_room) {
        // A first piece of 10 characters gets room for exactly 10. Adding 5 makes 15, so 30 are
        // allocated, and the next 15 characters fit without another allocation.
        const size_t room = m_text.empty() ? size : 2 * size;
        auto larger = std::make_unique_for_overwrite<char[]>(room);
        m_text.copy(larger.get(), m_text.size());
        // This frees the old memory, whose text has just been copied over. `part` must not point
        // into it, since it is read afterwards.
        m_copy = std::move(larger);
        m_room = room;
    }
    part.copy(m_copy.get() + m_text.size(), part.size());
    m_text = {m_copy.get(), size};
}

IniFile* IniNew(bool sorted) { return new (std::nothrow) IniFile(sorted); }
void IniDispose(IniFile* ini) { delete ini; }

// Takes effect at the next IniParse; content that is already loaded stays as it was read.
void IniSetReadFlags(IniFile* ini, IniReadFlags flags) { ini->readFlags = flags; }

// Used when the text is written, but the length limit also decides which new keys IniWriteString
// accepts, see IsReadAsPiece.
void IniSetWriteOptions(IniFile* ini, int32_t maxLengthOrNone, char splitCharOrNone, IniWriteFlags flags)
{
    ini->maxLineLength = maxLengthOrNone;
    ini->splitChar = splitCharOrNone;
    ini->writeFlags = flags;
}

// -- Looking up

static IniList<IniSection>& Sections(IniFile* ini) { return ini->content.sections; }
static IniSection* FindSection(IniFile* ini, std::string_view name) { return Sections(ini).Find(TrimIniText(name)); }

static IniEntry* KeyAt(IniFile* ini, std::string_view section, int32_t index)
{
    IniSection* found = FindSection(ini, section);
    return found ? found->keys.At(index) : nullptr;
}

static IniEntry* FindKey(IniFile* ini, std::string_view section, std::string_view key)
{
    IniSection* found = FindSection(ini, section);
    return found ? found->keys.Find(TrimIniText(key)) : nullptr;
}

// Picks the name or the value by a pointer to the member. If nothing was found, *out keeps its old
// value and the result is false.
template <class T> static bool Give(const T* item, IniText T::*text, std::string_view* out)
{
    if (item)
        *out = item->*text;
    return item;
}

int32_t IniGetNumSections(IniFile* ini) { return Sections(ini).Count(); }
bool IniGetSectionAt(IniFile* ini, int32_t number, std::string_view* name)
{
    return Give(Sections(ini).At(number), &IniSection::name, name);
}
bool IniSectionExists(IniFile* ini, IniSectionName section) { return FindSection(ini, section); }

int32_t IniGetNumKeys(IniFile* ini, IniSectionName section)
{
    IniSection* found = FindSection(ini, section);
    return found ? found->keys.Count() : 0;
}
bool IniGetKeyAt(IniFile* ini, IniSectionName section, int32_t number, std::string_view* key)
{
    return Give(KeyAt(ini, section, number), &IniEntry::name, key);
}
bool IniGetValueAt(IniFile* ini, IniSectionName section, int32_t number, std::string_view* value)
{
    return Give(KeyAt(ini, section, number), &IniEntry::value, value);
}
bool IniKeyExists(IniFile* ini, IniSectionName section, std::string_view key) { return FindKey(ini, section, key); }
bool IniGetValue(IniFile* ini, IniSectionName section, std::string_view key, std::string_view* value)
{
    return Give(FindKey(ini, section, key), &IniEntry::value, value);
}

// Returns true if the file may have lost the key or a part of its value. A value in quotes is known to be complete.
bool IniMayLack(IniFile* ini, IniSectionName section, std::string_view key)
{
    const IniEntry* const found = FindKey(ini, section, key);
    // A key "Path=/ho" that ends at a zero byte is in doubt, but with quotes around the value it
    // is not. For a missing key, the answer is the same for the whole file.
    return found ? found->endsAtZero && !found->quote && !found->HasQuotesInValue() : ini->content.mayHideKeys;
}

// -- Changing

static bool HasAny(std::string_view text, std::string_view characters)
{
    return text.find_first_of(characters) != text.npos;
}

// Returns false for text with a line break, which would add lines to the file.
static bool IsOneLine(std::string_view text) { return !HasAny(text, {"\r\n\0", 3}); }
// A "]" would end the name early: "[a]b]" is read as section "a" with the remark "b]".
static bool IsSectionName(std::string_view name) { return IsOneLine(name) && !HasAny(name, "]"); }
static bool IsKeyName(std::string_view name)
{
    const std::string_view trimmed = TrimIniText(name);
    // A line that starts with "[" or ";" is not read as a key. ":" is refused whatever the read
    // flags are, because it separates in loose reading.
    return IsOneLine(name) && !HasAny(name, "=:") && !trimmed.starts_with('[') && !trimmed.starts_with(';');
}

// Returns true if a new key of this name would be read as a piece of a longer value.
static bool IsReadAsPiece(const IniFile* ini, std::string_view key)
{
    const int32_t number = IniContinuationNumber(key);
    // "Path Line0001" starts a joined value and would come back as "Path". Higher numbers are
    // joined only behind such a start, which splitting produces when there is a length limit.
    return number == 1 || (number >= 0 && ini->maxLineLength != -1);
}

IniStatus IniWriteString(IniFile* ini, IniSectionName section, std::string_view key, std::string_view value, bool quoted)
{
    if (!IsSectionName(section) || !IsKeyName(key) || !IsOneLine(value))
        return kIniBadTextErr;
    section = TrimIniText(section);
    key = TrimIniText(key);
    if (section.empty() || key.empty())
        return kIniNoNameErr;
    // A key that already has such a name, for example from a loaded file, can still be changed.
    if (IsReadAsPiece(ini, key) && !IniKeyExists(ini, section, key))
        return kIniBadTextErr;
    return WithIniMemory(kIniMemErr, [&] {
        // Copied before anything changes: the value may be a view that IniGetValue returned from
        // this same entry, and a failure here must not leave a new key without its value.
        IniText newValue = IniText::CopyOf(TrimIniText(value));
        IniSection* found = Sections(ini).Find(section);
        // A missing section is put together here, outside the list, and enters it only when its
        // key and value are complete.
        IniSection newSection(IniText::CopyOf(section));
        IniEntry& entry = (found ? *found : newSection).keys.FindOrAdd(IniText::CopyOf(key));
        entry.value = std::move(newValue);
        entry.quote = quoted ? '"' : 0;
        // The new value is complete, so IniMayLack must no longer doubt it.
        entry.endsAtZero = false;
        if (!found)
            Sections(ini).FindOrAdd(section) = std::move(newSection);
        // Sorting comes last because it may move the items that `found` and `entry` refer to.
        if (ini->isSorted)
            IniSortAll(ini);
        return kIniOk;
    });
}

bool IniRenameSection(IniFile* ini, IniSectionName section, IniSectionName newName)
{
    IniSection* found = FindSection(ini, section);
    if (!found || !IsSectionName(newName) || TrimIniText(newName).empty())
        return false;
    return WithIniMemory(false, [&] {
        IniText name = IniText::CopyOf(TrimIniText(newName));
        // Sections are found by their names, so the name is changed inside Rearrange and not
        // directly. The copy is made before, so that a lack of memory keeps the old name.
        Sections(ini).Rearrange([&](auto&) { found->name = std::move(name); });
        return true;
    });
}

// Returns the comments behind a section or key. They belong to the next item in the file.
static IniText& CommentsBehind(IniFile* ini, const IniSection* section)
{
    // Behind the last section are the comments at the end of the file.
    IniSection* next = Sections(ini).Next(section);
    return next ? next->comments : ini->content.comments;
}
static IniText& CommentsBehind(IniFile* ini, IniSection* section, const IniEntry* key)
{
    // Behind the last key of a section come the comments of the next section.
    IniEntry* next = section->keys.Next(key);
    return next ? next->comments : CommentsBehind(ini, section);
}

bool IniRemoveSection(IniFile* ini, IniSectionName section)
{
    IniSection* found = FindSection(ini, section);
    return found && WithIniMemory(false, [&] {
        // Collects the comments in file order. If "; a" is above the section, "; b" above its key
        // and "; c" above the next section, that next section gets all three in this order.
        std::string comments(found->comments);
        for (const IniEntry& key : found->keys)
            comments += key.comments;
        IniText& behind = CommentsBehind(ini, found);
        // Must be done before Remove, which ends the life of the comments collected above.
        behind = IniText::CopyOf(comments.append(behind));
        Sections(ini).Remove(found);
        return true;
    });
}

bool IniRemoveKey(IniFile* ini, IniSectionName section, std::string_view key)
{
    IniEntry* found = FindKey(ini, section, key);
    return found && WithIniMemory(false, [&] {
        // Can't be null, since FindKey has just found a key in this section.
        IniSection* owner = FindSection(ini, section);
        IniText& behind = CommentsBehind(ini, owner, found);
        behind = IniText::CopyOf(std::string(found->comments).append(behind));
        owner->keys.Remove(found);
        return true;
    });
}

// Also switches the object to sorted for later: IniWriteString then sorts after each change, and
// IniParse no longer keeps comments.
void IniSortAll(IniFile* ini)
{
    for (IniSection& section : Sections(ini))
        section.keys.Sort();
    Sections(ini).Sort();
    ini->isSorted = true;
}
