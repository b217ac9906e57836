// Named values that hang on a program unit or a context: a variant each, and a word for whoever set it. In the order in
// which they came. Main thread.
#pragma once
#include "types/core/variants/JqVariant.h"
#include <vector>

class TagDataTable {
public:
    TagDataTable() = default;
    TagDataTable(const TagDataTable&) = delete;
    TagDataTable& operator=(const TagDataTable&) = delete;

    int32_t Count() const { return int32_t(m_tags.size()); }
    int32_t Find(const std::string& name) const;  // -1: there is none
    std::vector<std::string> GetNames() const;
    JqVariant* ValueAt(int32_t index) const { return m_tags.at(index).value.get(); }  // the table's own; null: empty

    // Outputs may be null. A name that is not there gives found 0 and an empty value.
    [[nodiscard]] MgErr Get(const std::string& name, OrNull<int32_t*> found, OrNull<uint32_t*> userWord, OrNull<JqVariant**> value) const;
    // Copies the value, and gives the old one in oldValue. Null words: 0 for a new tag, else as it was. An error leaves the
    // table as it is.
    [[nodiscard]] MgErr Set(const std::string& name, OrNull<const uint32_t*> userWord, OrNull<const JqVariant*> value,
                            OrNull<JqVariant**> oldValue = nullptr);
    bool SetUserWord(const std::string& name, uint32_t word);
    bool DeleteElement(const std::string& name, OrNull<uint32_t*> userWord = nullptr, OrNull<JqVariant**> value = nullptr);
    int32_t DeleteAll();  // how many there were

    // Adds the tags of a unit's file. kArgErr: an impossible count.
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader, uint32_t userWord);

private:
    struct Tag {
        std::string name;
        uint32_t userWord;
        std::unique_ptr<JqVariant> value;  // null: empty
    };
    std::vector<Tag> m_tags;
};
