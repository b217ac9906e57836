// Named values that belong to a program unit or a context. Each one has a variant and a word for the code that set
// it. They are kept in the order in which they were added. Only the main thread may use the table.
#pragma once
#include "types/core/variants/JqVariant.h"
#include <vector>

class TagDataTable {
public:
    TagDataTable() = default;
    TagDataTable(const TagDataTable&) = delete;
    TagDataTable& operator=(const TagDataTable&) = delete;

    int32_t Count() const { return int32_t(m_tags.size()); }
    int32_t Find(const std::string& name) const;  // returns -1 if there is no such name
    std::vector<std::string> GetNames() const;
    // The variant belongs to the table. Null is the empty variant.
    JqVariant* ValueAt(int32_t index) const { return m_tags.at(index).value.get(); }

    // All outputs may be null. If there is no such name, *found becomes 0 and *value an empty variant.
    [[nodiscard]] MgErr Get(const std::string& name, OrNull<int32_t*> found, OrNull<uint32_t*> userWord, OrNull<JqVariant**> value) const;
    // Stores a copy of the value, and gives the caller the old one in *oldValue. If `userWord` is null, a new tag
    // gets 0 and an existing tag keeps its word. An error leaves the table unchanged.
    [[nodiscard]] MgErr Set(const std::string& name, OrNull<const uint32_t*> userWord, OrNull<const JqVariant*> value,
                            OrNull<JqVariant**> oldValue = nullptr);
    bool SetUserWord(const std::string& name, uint32_t word);
    bool DeleteElement(const std::string& name, OrNull<uint32_t*> userWord = nullptr, OrNull<JqVariant**> value = nullptr);
    int32_t DeleteAll();  // returns the number of tags deleted

    // Adds the tags from a unit's file. Returns kArgErr if the number of tags is impossible.
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, uint32_t userWord);

private:
    struct Tag {
        std::string name;
        uint32_t userWord;
        std::unique_ptr<JqVariant> value;  // null for the empty variant
    };
    std::vector<Tag> m_tags;
};
