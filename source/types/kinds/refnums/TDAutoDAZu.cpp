/*
 * Keeps the GUIDs and numbers of an automation id, compares them, and reads and writes their saved
 * form. A key is turned into a slot index by its place in kKeys, and both the accessors and the
 * saving code rely on that index. Changes to an existing id go through ChangeContent, which clears
 * the hash. The size, the writer and the reader must agree on the layout byte for byte.
 */
#include "types/kinds/refnums/TDAutoDAZu.h"
#include "types/core/descriptors/TDUtilities.h"
#include "types/core/saved/TDDataReader.h"
#include "types/core/saved/TDDataWriter.h"
#include <algorithm>
#include <tuple>

using GUIDs = std::array<std::optional<JQGuidType>, 3>;
// The place of a key is the index of its slot in Content::guids, so key 4 belongs to slot 2.
// Another order would move GUIDs to other slots and change the order in which they are saved.
static constexpr int32_t kKeys[] = {1, 2, 4};
static_assert(std::size(kKeys) == std::tuple_size_v<GUIDs>);

static const TDAutoDAZuImp::Content& ContentOf(const TDOMIdImp& id) { return static_cast<const TDAutoDAZuImp&>(id).GetContent(); }
static int32_t CountOf(const GUIDs& guids) { return std::ranges::count_if(guids, [](const auto& guid) { return guid.has_value(); }); }

void TDAutoDAZuImp::Accept(ITDVisitor* visitor) { OMIdAcceptAs<TDRAutoDAZu, TDWAutoDAZu>(this, visitor); }

// Content

TDAutoDAZuImp::Content& TDAutoDAZuImp::ChangeContent()
{
    // The hash is cleared when the reference is handed out, not when it is written through, so
    // finish the changes before the hash is next needed.
    ClearHash();
    return m_content;
}

TDOMIdImpPtr TDAutoDAZuImp::NewInstance() const
{
    const TDRefPtr<TDAutoDAZuImp> instance(new TDAutoDAZuImp);
    instance->m_content = m_content;
    return instance;
}

const std::optional<JQGuidType>* TDAutoDAZuImp::FindGUID(int32_t key) const
{
    const auto found = std::ranges::find(kKeys, key);
    return found == std::end(kKeys) ? nullptr : &m_content.guids[found - kKeys];
}

MgErr TDAutoDAZuImp::SetGUID(int32_t key, const JQGuidType& guid)
{
    const std::optional<JQGuidType>* const slot = FindGUID(key);
    if (!slot)
        return kArgErr;
    // The slot found is const, so only its index is used here. An unknown key has already returned
    // and leaves the hash alone.
    ChangeContent().guids[slot - m_content.guids.data()] = guid;
    return kNoErr;
}

int32_t TDRAutoDAZu::GetNumGUIDs() const { return m_id ? CountOf(Imp()->GetContent().guids) : 0; }
bool TDRAutoDAZu::HasGUID(int32_t key) const { return m_id && Imp()->FindGUID(key) && *Imp()->FindGUID(key); }
JQGuidType TDRAutoDAZu::GetGUID(int32_t key) const { return HasGUID(key) ? **Imp()->FindGUID(key) : gNullJQGuid; }

// Identity. Only the second GUID distinguishes between a null GUID and a missing one.

static uint32_t HashOf(const JQGuidType& guid)
{
    // The casts extend the sign: data2 = 0xFFFF adds -1. A null GUID gives 0, the same as a
    // missing one, because IsSameAs can treat the two as equal.
    uint32_t hash = guid.data1 + int16_t(guid.data2) + int16_t(guid.data3);
    for (int32_t i = 0; i < 8; i++)
        hash = RotateLeft32(hash + guid.data4[i], i + 1);
    return hash;
}

static auto ValueOf(const std::optional<JQGuidType>& slot)
{
    const JQGuidType guid = slot.value_or(gNullJQGuid);
    return std::tuple(int32_t(guid.data1), int16_t(guid.data2), int16_t(guid.data3), std::to_array(guid.data4));
}

// Returns the values to compare, the most significant first. For sorting, each side is given
// the other's GUIDs: this sorts GUIDs in descending order.
static auto ValueOf(const TDAutoDAZuImp::Content& content, const GUIDs& guids)
{
    return std::tuple(content.numbersFlag, content.number1, content.number2, ValueOf(guids[2]), content.guids[1].has_value(), ValueOf(guids[1]),
                      ValueOf(guids[0]));
}

uint32_t TDAutoDAZuImp::ComputeHashValue() const
{
    uint32_t hash = TDOMIdImp::ComputeHashValue() + m_content.numbersFlag + m_content.number1 + m_content.number2;
    for (const std::optional<JQGuidType>& guid : m_content.guids)
        hash += guid ? HashOf(*guid) : 0;
    return hash;
}

bool TDAutoDAZuImp::IsSameAs(const TDOMIdImp& other) const
{
    return TDOMIdImp::IsSameAs(other) && ValueOf(m_content, m_content.guids) == ValueOf(ContentOf(other), ContentOf(other).guids);
}

int32_t TDAutoDAZuImp::CompareForSorting(const TDOMIdImp* other) const
{
    const Content& content = ContentOf(*other);
    // If data1 of the first GUID is 5 here and 3 in the other id, all else being equal, own holds
    // 3 and others holds 5. The result is -1, so the larger GUID comes first.
    const auto own = ValueOf(m_content, content.guids), others = ValueOf(content, m_content.guids);
    return (own > others) - (own < others);
}

// Saving

MgErr TDAutoDAZuImp::GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const
{
    // Each GUID takes 20 bytes: 4 for the key and 4 + 2 + 2 + 8 for its parts. Two GUIDs with the
    // numbers add 2 + 40 + 8 = 50.
    const MgErr err = TDOMIdImp::GetFlatSizeForSaving(size, writer);
    *size += 2 + 20 * CountOf(m_content.guids) + (m_content.numbersFlag ? 8 : 0);
    return err;
}

MgErr TDAutoDAZuImp::FlattenDAZuPartsForSaving(TDDataWriter* writer) const
{
    if (const MgErr err = TDOMIdImp::FlattenDAZuPartsForSaving(writer))
        return err;
    writer->WriteU8(m_content.numbersFlag);
    writer->WriteU8(CountOf(m_content.guids));
    for (uint32_t i = 0; i < std::size(kKeys); i++) {
        if (!m_content.guids[i])
            continue;
        const JQGuidType& guid = *m_content.guids[i];
        writer->WriteI32(kKeys[i]);
        writer->WriteU32(guid.data1);
        writer->WriteU16(guid.data2);
        writer->WriteU16(guid.data3);
        writer->WriteBytes(guid.data4, sizeof guid.data4);
    }
    if (m_content.numbersFlag) {
        writer->WriteI32(m_content.number1);
        writer->WriteI32(m_content.number2);
    }
    return kNoErr;
}

MgErr TDAutoDAZuImp::ConstructDAZu(TDDataReader* reader)
{
    Content& content = ChangeContent();
    content.numbersFlag = reader->ReadU8();
    for (int32_t left = reader->ReadU8(); left > 0; --left) {
        const int32_t key = reader->ReadI32();
        // Braces guarantee that the reads run from left to right, as the saved order requires.
        // Function arguments would not.
        JQGuidType guid = {reader->ReadU32(), reader->ReadU16(), reader->ReadU16(), {}};
        reader->ReadBytes(guid.data4, sizeof guid.data4);
        // A repeated key overwrites the earlier GUID. An unknown key ends the reading, with the
        // GUIDs before it already stored.
        if (const MgErr err = SetGUID(key, guid))
            return err;
    }
    if (content.numbersFlag) {
        content.number1 = reader->ReadI32();
        content.number2 = reader->ReadI32();
    }
    return kNoErr;
}
