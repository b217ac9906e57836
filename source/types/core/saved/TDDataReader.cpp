/*
 * Collects the types of a list and limits how far each one reaches. While a type is read,
 * GetTypeByIndex adds up the reach of the types it refers to. AddType then counts the type itself,
 * checks the limits and starts afresh for the next one.
 */
#include "types/core/saved/TDDataReader.h"
#include "core/DebugStream.h"
#include "types/core/variants/DataDepth.h"
#include <algorithm>

// Limit for one type with all types inside it; far more than any program has.
static constexpr uint64_t kMaxTypes = 1 << 18;

const TDImpPtr& TDDataReader::AddType(const TDImpPtr& td)
{
    // Must be computed before ForgetReferences clears m_reach. A type that refers twice to one
    // with 3 types gets 1 + 3 + 3 = 7, since a walk visits that one twice.
    const Reach reach{m_reach.depth + 1, m_reach.types + 1};
    ForgetReferences();
    if (!td)
        SetError(kMemErr);
    if (reach.depth > uint32_t(kMaxTypeLevels) || reach.types > kMaxTypes)
        SetError(kCorruptErr);
    if (GetError())
        return gNullImpPtr;
    return m_types.emplace_back(td, reach).td;
}

const TDImpPtr& TDDataReader::GetTypeByIndex(int32_t index)
{
    if (GetError())
        return gNullImpPtr;
    if (uint32_t(index) >= m_types.size()) {
        DBG_REPORT(kDWarnInternal, "Invalid type index: " << index << ", " << m_types.size());
        SetError(kCorruptErr);
        return gNullImpPtr;
    }
    const Type& type = m_types[index];
    m_reach.depth = std::max(m_reach.depth, type.reach.depth);
    m_reach.types += type.reach.types;
    // A ninth reference raises the count to 9 without being stored, which makes
    // KnownRecord::Remember refuse the type.
    if (m_references.count++ < References::kMost)
        m_references.places[m_references.count - 1] = index;
    return type.td;
}

void TDDataReader::ReadTypes()
{
    uint32_t left = ReadU32();
    m_types.reserve(std::min(left, kMostlyEnough));
    for (; left && !GetError(); --left)
        UnFlattenListOfTypes(this);
}

TDR TDDataReader::ReadOneTypeList()
{
    ReadTypes();
    const int32_t count = ReadVariableSizeField();
    if (count > 1)
        SetError(kCorruptErr);
    return count == 1 ? ReadTDR() : TDR();
}
