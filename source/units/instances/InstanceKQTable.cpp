/*
 * Reads the table of stored units from a resource of the owner's file and fills two maps, from
 * name to resource number and back. Build chooses one of two big-endian layouts by the file's
 * version and passes the entries to Insert. FindByName and GetNames then work from the map of
 * names alone.
 */
#include "units/instances/InstanceKQTable.h"
#include "components/IJQArchive.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "units/instances/InstanceNames.h"
#include "units/LoadInstrumentSource.h"
#include <algorithm>

constexpr QuadChar kTableResource = MakeQuadChar("KQNS");
constexpr uint32_t kLastVersionWithBaseName = 0x08502024;
constexpr uint32_t kNameSlot = 256;  // a Pascal string and unused bytes

static std::string PStrAt(const uint8_t* text) { return std::string(reinterpret_cast<const char*>(text + 1), text[0]); }

// Returns the stored number of entries, limited to what the block can hold.
static int32_t EntryCount(const uint8_t* count, uint32_t bytesBehind, uint32_t entrySize)
{
    // A stored count with its top bit set turns negative and becomes 0. With 600 bytes behind the
    // count and 256-byte slots, a stored 5 is cut to 2, so the loops in Build stay inside the
    // block.
    return std::clamp(int32_t(ReadBE32(count)), 0, int32_t(bytesBehind / entrySize));
}

void InstanceKQTable::Build(LoadInstrumentSource* source, OrNull<const uint32_t*> version)
{
    uint32_t found = 0;
    if (!version && Component<IJQArchive>::Get().GetKQVersion(source->UsingObj() ? source->GetRFForObj() : source->GetRFForHeap(), &found)) {
        DBG_REPORT(kDWarn, "Failure constructing instance KQ table because version cannot be determined.");
        return;
    }
    UHandle block = nullptr;
    if (source->GetHandle(kTableResource, 0, &block))
        return;
    const uint8_t* data = *block;
    const uint32_t size = DSGetHandleSize(block);
    if ((version ? *version : found) > kLastVersionWithBaseName) {
        const int32_t count = size < 4 ? 0 : EntryCount(data, size - 4, kNameSlot);
        // The slots start at offset 4, and the resource number is the position plus one: the slot
        // at offset 260 is resource 2.
        for (int32_t i = 0; i < count; i++)
            Insert(PStrAt(data + 4 + i * kNameSlot), i + 1);
    } else if (size >= kNameSlot + 4) {
        // This layout holds one base name, then the count at offset 256 and the resource numbers
        // from 260. The size test above keeps the unsigned subtraction from wrapping.
        const int32_t count = EntryCount(data + kNameSlot, size - kNameSlot - 4, 4);
        for (int32_t i = 0; i < count; i++) {
            const int32_t id = int32_t(ReadBE32(data + kNameSlot + 4 + 4 * i));
            Insert(MakeUniqueInstanceName(PStrAt(data), id), id);
        }
    }
    RRelease(block);
}

void InstanceKQTable::Insert(const std::string& name, int32_t resId)
{
    if (!m_names.emplace(name, resId).second)
        DBG_REPORT(kDWarn, "Tried to insert duplicate name entry (" << name.c_str() << ", " << resId << ") into InstanceKQTable");
    if (!m_ids.emplace(resId, name).second)
        DBG_REPORT(kDWarn, "Tried to insert duplicate RsrcID entry (" << resId << ", " << name.c_str() << ") into InstanceKQTable");
}

int32_t InstanceKQTable::FindByName(const std::string& name) const
{
    const auto found = m_names.find(name);
    return found == m_names.end() ? -1 : found->second;
}

std::vector<std::string> InstanceKQTable::GetNames() const
{
    std::vector<std::string> names;
    for (const auto& [name, id] : m_names)
        names.push_back(name);
    return names;
}
