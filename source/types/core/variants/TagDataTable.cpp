/*
 * Keeps tags in a vector and finds them by linear search on the exact name. Variants are copied on
 * the way in and out, except that DeleteElement hands over the stored one itself. Tags are added
 * only in Set, which searches first, so names stay unique. UnFlatten passes each tag it reads
 * through Set too, so a name that is already present gets the new value instead of a second entry.
 */
#include "types/core/variants/TagDataTable.h"
#include "core/ByteOrder.h"
#include "core/JQExcept.h"
#include "types/core/variants/JQDataReader.h"
#include <algorithm>

int32_t TagDataTable::Find(const std::string& name) const
{
    const auto found = std::find_if(m_tags.begin(), m_tags.end(), [&](const Tag& tag) { return tag.name == name; });
    return found == m_tags.end() ? -1 : int32_t(found - m_tags.begin());
}

std::vector<std::string> TagDataTable::GetNames() const
{
    std::vector<std::string> names;
    for (const Tag& tag : m_tags)
        names.push_back(tag.name);
    return names;
}

MgErr TagDataTable::Get(const std::string& name, OrNull<int32_t*> found, OrNull<uint32_t*> userWord, OrNull<JqVariant**> value) const
{
    const int32_t index = Find(name);
    if (found)
        *found = index >= 0;
    if (index >= 0 && userWord)
        *userWord = m_tags[index].userWord;
    // An unknown name copies from null. By now *found and *userWord are already written, even if
    // the copy fails; *userWord keeps its old content for an unknown name.
    return value ? CopyJqVariant(index >= 0 ? m_tags[index].value.get() : nullptr, value, nullptr) : kNoErr;
}

// Makes a copy that the caller owns. Null gives null.
static MgErr CopyOf(OrNull<const JqVariant*> value, std::unique_ptr<JqVariant>* copy)
{
    JqVariant* made = nullptr;
    const MgErr err = CopyJqVariant(value, &made, nullptr);
    copy->reset(made);
    return err;
}

MgErr TagDataTable::Set(const std::string& name, OrNull<const uint32_t*> userWord, OrNull<const JqVariant*> value, OrNull<JqVariant**> oldValue)
{
    // The order matters: both copies are made before the table changes, so a failure of either
    // leaves it as it was. It also allows `value` to point to the very variant that is replaced.
    return CodeOf([&]() -> MgErr {
        std::unique_ptr<JqVariant> copy;
        if (const MgErr err = CopyOf(value, &copy))
            return err;
        const int32_t index = Find(name);
        if (oldValue)
            if (const MgErr err = CopyJqVariant(index >= 0 ? m_tags[index].value.get() : nullptr, oldValue, nullptr))
                return err;
        if (index < 0) {
            m_tags.push_back({name, userWord ? *userWord : 0, std::move(copy)});
            return kNoErr;
        }
        m_tags[index].value = std::move(copy);
        if (userWord)
            m_tags[index].userWord = *userWord;
        return kNoErr;
    });
}

bool TagDataTable::SetUserWord(const std::string& name, uint32_t word)
{
    const int32_t index = Find(name);
    if (index >= 0)
        m_tags[index].userWord = word;
    return index >= 0;
}

bool TagDataTable::DeleteElement(const std::string& name, OrNull<uint32_t*> userWord, OrNull<JqVariant**> value)
{
    const int32_t index = Find(name);
    if (index < 0)
        return false;
    Tag& tag = m_tags[index];
    if (userWord)
        *userWord = tag.userWord;
    if (value) {
        // The caller's pointer must be null or own a variant, because its old target is deleted.
        // If the name is unknown, it isn't touched.
        delete *value;
        *value = tag.value.release();
    }
    m_tags.erase(m_tags.begin() + index);
    return true;
}

int32_t TagDataTable::DeleteAll()
{
    const int32_t count = Count();
    m_tags.clear();
    return count;
}

// Returns true for versions that wrote a word after each name. They also wrote the count in the byte order of the machine.
static bool HasWordBehindName(uint32_t version)
{
    return version <= 0x06502012 || (version >= 0x07002000 && version <= 0x07002012);
}

static bool MayHaveReversedCount(uint32_t version)
{
    // Narrower than HasWordBehindName: versions 0x06106009 to 0x06501FFF have the word, but their
    // count is taken as it is.
    return version < 0x06106009 || (version >= 0x06502000 && version <= 0x06502012) || (version >= 0x07002000 && version <= 0x07002012);
}

MgErr TagDataTable::UnFlatten(JQDataReader* reader, uint32_t userWord)
{
    constexpr int32_t kImpossibleCount = 0x10000;
    int32_t count = reader->ReadI32();
    // A count of 3 in the wrong order reads as 0x03000000. Each count from 1 to 0xFFFF becomes at
    // least 0x10000 when reversed, so the test can't miss one. Negative counts fail it as well,
    // being compared as unsigned.
    if (MayHaveReversedCount(reader->GetVersion()) && uint32_t(count) >= kImpossibleCount) {
        RevBL(&count);
        if (uint32_t(count) >= kImpossibleCount)
            return kArgErr;
    }
    MgErr err = reader->GetError();
    for (int32_t i = 0; i < count && !err; i++) {
        std::string name;
        reader->ReadLStrAsNarrow(&name);
        // The stored word is read only to reach the variant behind it; the tag gets the `userWord`
        // of the call.
        if (HasWordBehindName(reader->GetVersion()))
            reader->ReadI32();
        JqVariant value;
        err = reader->GetError();
        if (!err)
            err = value.Read(reader);
        // If a later tag fails, those set before it stay in the table.
        if (!err)
            err = Set(name, &userWord, &value);
    }
    return err;
}
