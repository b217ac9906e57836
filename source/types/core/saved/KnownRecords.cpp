#include "types/core/saved/KnownRecords.h"
#include "types/core/descriptors/Dictionary.h"
#include <algorithm>
#include <cstring>

// A record that was read before, and its type. Guarded by the dictionary's lock. `td` is valid as long as the dictionary has
// removed nothing since (see `losses`).
struct KnownRecord::Known {
    uint32_t hash;
    Key key;
    uint32_t losses;  // the dictionary's count of removals when the record was stored
    TDImp* td;
    struct {
        int32_t place;
        const TDImp* td;
    } references[TDDataReader::References::kMost];  // equal bytes mean equal types only if these references are equal, too
    uint32_t referenceCount;
};
static constexpr uint32_t kRows = 32, kOfRow = 4;  // powers of two
constinit KnownRecord::Known KnownRecord::gKnown[kRows * kOfRow] = {};

// Returns true for kinds whose descriptor depends only on the record's bytes and references.
static bool IsKnowable(uint8_t code)
{
    constexpr uint8_t kOthers[] = {kTCBoolean, kTCString, kTCPath, kTCArray, kTCCluster, kTCBlock, kTCTypeBlock, kTCAlignedBlock, kTCFunction};
    return code <= kTCComplexExt || std::ranges::find(kOthers, code) != std::end(kOthers);
}

KnownRecord::KnownRecord(TDDataReader* reader, uint32_t recordEnd, uint16_t codeAndFlags) : m_reader(reader), m_end(recordEnd)
{
    InputBuf* const buffer = reader->GetBuffer();
    m_left = recordEnd - buffer->GetBytesRead();
    if (m_left > (kWords - kHead) * 4 || !buffer->Has(m_left) || reader->GetEndianizer()->IsSwapping() || !IsKnowable(uint8_t(codeAndFlags)))
        return;
    m_words = kHead + (m_left + 3) / 4;
    m_key[m_words - 1] = 0;  // clears the unused bytes of the last word
    m_key[0] = uint32_t(codeAndFlags) << 16 | m_left;
    m_key[1] = reader->GetVersion();
    std::memcpy(&m_key[kHead], buffer->Next(), m_left);
}

uint32_t KnownRecord::Hash() const
{
    uint32_t hash = 0;
    for (uint32_t i = 0; i < m_words; i++)
        hash = (hash ^ m_key[i]) * 0x9E3779B1;
    return hash;
}

// Returns the row of the table in which records with this hash are stored.
std::span<KnownRecord::Known> KnownRecord::RowOf(uint32_t hash) { return {&gKnown[hash / (UINT32_MAX / kRows + 1) * kOfRow], kOfRow}; }

bool KnownRecord::IsSame(const Known& known) const
{
    return std::equal(m_key.begin(), m_key.begin() + m_words, known.key.begin()) &&
           std::all_of(known.references, known.references + known.referenceCount, [&](const auto& each) { return m_reader->TypeAt(each.place) == each.td; });
}

TDImpPtr KnownRecord::Find() const
{
    if (!m_words)
        return nullptr;
    const uint32_t hash = Hash();
    TDDataReader::References references;
    const TDImpPtr td = GTDDictionary().WhileNothingGoes([&](uint32_t losses) -> TDImpPtr {
        for (const Known& known : RowOf(hash)) {
            if (known.hash != hash || known.losses != losses || !IsSame(known))
                continue;
            references.count = known.referenceCount;
            for (uint32_t i = 0; i < references.count; i++)
                references.places[i] = known.references[i].place;
            return known.td;
        }
        return nullptr;
    });
    if (!td)
        return td;
    m_reader->GetBuffer()->Take(m_left);
    for (uint32_t i = 0; i < references.count; i++)
        (void)m_reader->GetTypeByIndex(references.places[i]);  // updates how far the type's references reach
    return td;
}

// Stores the type only if reading ended where the record's size says: the next look-up skips the record by that size.
void KnownRecord::Remember(const TDImpPtr& tdOrNone) const
{
    const TDDataReader::References& references = m_reader->GetReferences();
    if (!m_words || !tdOrNone || m_reader->GetBuffer()->GetBytesRead() != m_end || references.count > TDDataReader::References::kMost)
        return;
    const uint32_t hash = Hash();
    GTDDictionary().WhileNothingGoes([&](uint32_t losses) {
        static uint32_t next = 0;
        const std::span<Known> row = RowOf(hash);
        const auto old = std::ranges::find_if(row, [=](const Known& known) { return known.losses != losses; });
        Known& known = old == row.end() ? row[next++ % kOfRow] : *old;
        known.hash = hash;
        std::copy_n(m_key.begin(), m_words, known.key.begin());
        known.losses = losses;
        known.td = tdOrNone.Get();
        known.referenceCount = references.count;
        for (uint32_t i = 0; i < references.count; i++)
            known.references[i] = {references.places[i], m_reader->TypeAt(references.places[i])};
    });
}
