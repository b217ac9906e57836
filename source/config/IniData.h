// The content of an INI file in memory. Only the INI engine (IniFile.h) uses this.
#pragma once
#include "config/IniFile.h"
#include <algorithm>
#include <bit>
#include <vector>

// Control characters are treated as blanks.
constexpr bool IsIniBlank(char c) { return uint8_t(c) <= ' ' || c == 0x7F; }
std::string_view TrimIniBlanks(std::string_view text);
[[gnu::always_inline]] inline std::string_view TrimIniText(std::string_view text)  // fast path: most texts have no blanks to trim
{
    return !text.empty() && !IsIniBlank(text.front()) && !IsIniBlank(text.back()) ? text : TrimIniBlanks(text);
}

// These expect names without surrounding blanks, as they are stored. They ignore case.
uint32_t HashIniName(std::string_view name);
bool SameIniName(std::string_view a, std::string_view b);
bool IniNameLess(std::string_view a, std::string_view b);

// Refers to a part of the text that was read, or owns a copy.
class IniText {
public:
    IniText(std::string_view partToKeep = {}) : m_text(partToKeep) {}
    static IniText CopyOf(std::string_view text);
    operator std::string_view() const { return m_text; }
    void Append(IniText part)
    {
        if (m_text.empty())
            *this = std::move(part);
        else
            AppendCopy(part);
    }
    void DropLast() { m_text.remove_suffix(1); }  // must not be empty

private:
    void AppendCopy(std::string_view part);

    std::string_view m_text;
    std::unique_ptr<char[]> m_copy;
    size_t m_room = 0;  // size of m_copy
};

// An ordered list of named items, which finds an item by its name in constant time. If several have the same name, it finds
// the first.
template <class T> class IniList {
public:
    int32_t Count() const { return int32_t(m_items.size()); }
    T* At(int32_t number) { return number >= 1 && number <= Count() ? &m_items[number - 1] : nullptr; }
    T* Next(const T* item) { return At(int32_t(item - m_items.data()) + 2); }
    auto begin() { return m_items.begin(); }
    auto end() { return m_items.end(); }
    auto begin() const { return m_items.begin(); }
    auto end() const { return m_items.end(); }

    T* Find(std::string_view name) { return m_slots.empty() ? nullptr : At(SlotOf(name)); }

    void Reserve(size_t count)
    {
        m_items.reserve(count);
        if (m_slots.size() < 4 * count)
            Index(Slots(std::bit_ceil(4 * count)));
    }

    // Adds the item at the end if it doesn't exist.
    T& FindOrAdd(IniText name)
    {
        if (m_slots.size() < 4 * m_items.size() + 4)
            Index(Slots(std::bit_ceil(8 * m_items.size() + 8)));
        int32_t& index = SlotOf(name);
        if (!index) {
            m_items.emplace_back(std::move(name));
            index = Count();
        }
        return m_items[index - 1];
    }

    // Call this to change names or order, or to remove items: it updates the index afterwards.
    template <class Change> void Rearrange(Change changeItems)
    {
        changeItems(m_items);
        std::ranges::fill(m_slots, Slot());
        Index(std::move(m_slots));
    }
    void Remove(const T* item)
    {
        Rearrange([&](std::vector<T>& items) { items.erase(items.begin() + (item - items.data())); });
    }
    void Sort()
    {
        Rearrange([](std::vector<T>& items) { std::ranges::stable_sort(items, IniNameLess, &T::name); });
    }

private:
    struct Slot {
        uint32_t hash = 0;
        int32_t index = 0;  // 0 if the slot is free
    };
    using Slots = std::vector<Slot>;

    // Returns the slot where the index of that name is stored, or will be.
    int32_t& SlotOf(std::string_view name)
    {
        const uint32_t hash = HashIniName(name);
        for (uint32_t at = hash;; at++) {
            Slot& slot = m_slots[at & (m_slots.size() - 1)];
            if (!slot.index)
                slot.hash = hash;
            if (!slot.index || (slot.hash == hash && SameIniName(m_items[slot.index - 1].name, name)))
                return slot.index;
        }
    }
    void Index(Slots emptySlots)
    {
        m_slots = std::move(emptySlots);
        for (int32_t index = 1; index <= Count(); index++)
            if (int32_t& found = SlotOf(m_items[index - 1].name); !found)
                found = index;
    }

    std::vector<T> m_items;
    Slots m_slots;  // indexed by the hash of the name; the size is a power of two, and at most a quarter is used
};

// An item's comments are the lines before it that are neither keys nor sections.
struct IniEntry {
    explicit IniEntry(IniText name) : name(std::move(name)) {}
    bool HasQuotesInValue() const
    {
        const std::string_view text = value;
        return !quote && text.size() >= 2 && text.starts_with('"') && text.ends_with('"');
    }

    IniText name, value, comments;
    char quote = 0;  // the quote that surrounds the value in the file, or 0
    bool endsAtZero = false;  // its line in the file ended with a zero byte
};

struct IniSection {
    explicit IniSection(IniText name) : name(std::move(name)) {}

    IniText name, comments;
    IniText remark;          // the text after the name, on the same line
    bool isFromFile = false;
    bool endsAtZero = false;
    IniList<IniEntry> keys;
};

struct IniContent {
    std::unique_ptr<const std::string> text;  // the text that was read
    IniList<IniSection> sections;
    IniText comments;  // at the end of the file, after the last key
    bool mayHideKeys = false;  // the comments contain zero bytes, so keys may have been lost there
};

// Tells whether a file has changed.
struct IniFileStamp {
    uint32_t seconds = 0, nanoseconds = 0;
    int64_t size = -1;
    uint64_t id = 0;
    bool operator==(const IniFileStamp&) const = default;
};

struct IniFile {
    explicit IniFile(bool isSorted) : isSorted(isSorted) {}

    bool isSorted;
    IniReadFlags readFlags = kIniReadDoubleQuotes;
    IniWriteFlags writeFlags = kIniWriteSpacedSeparator;
    int32_t maxLineLength = 80;  // -1 for no limit
    char splitChar = 0;  // 0 for none
    IniContent content;
    std::string path;  // of the file last loaded or saved
    IniFileStamp stamp;
};

// Splits a text into lines, which end with CR, LF, CR LF, LF CR or a zero byte.
class IniLines {
public:
    explicit IniLines(std::string_view textToKeep) : m_text(textToKeep) {}
    bool Next(std::string_view* line);  // false at the end of the text
    bool EndsAtZero() const { return m_endsAtZero; }

private:
    std::string_view m_text;
    char m_end = 0;  // the character that ended the previous line; 0 if no second one can follow
    bool m_endsAtZero = false;
};

// Long values are continued under keys such as "key Line0002". Returns that number, or -1 for other names.
int32_t IniContinuationNumber(std::string_view name);

constexpr std::string_view kIniNoSection = "(null)";  // holds the keys before the first section

// Returns the result of the work, or `otherwise` if memory runs out.
template <class Result, class Work> Result WithIniMemory(Result otherwise, Work work)
{
    try {
        return work();
    } catch (const std::bad_alloc&) {
        return otherwise;
    }
}
