/*
 * Keeps the methods of one class in columns of chained nodes and addresses them by one packed
 * number. Lookups unpack that number and walk the chain, while searches scan the columns and pack
 * the position they reach. Tables grow by adding columns or by hanging nodes at the end of a
 * chain, so an index given out earlier still leads to the same entry. Nothing here takes a lock,
 * so code that changes a table has to hold the mutex itself.
 */
#include "classes/api/UDClassAPILinkObj.h"
#include "classes/dispatch/DispatchTables.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "exec/dataspace/DataSpace.h"
#include "files/paths/PathRef.h"
#include "units/Gexon.h"

// -- An index consists of the column, the number of steps from its first node, and the entry in the node reached

static int32_t MakeIndex(int32_t column, int32_t steps, int32_t entry) { return column << 16 | steps << 8 | entry; }
// The cast to int16_t keeps the sign, so kNoIndex (-1) gives column -1, which FindEntry and
// SetDispatchEntry reject. Column 2, one step, entry 3 is packed as 131072 + 256 + 3 = 131331, and
// the three functions get 2, 1 and 3 back from it.
static int32_t ColumnOf(int32_t index) { return int16_t(index >> 16); }
static int32_t StepsOf(int32_t index) { return index >> 8 & 0xFF; }
static int32_t EntryOf(int32_t index) { return index & 0xFF; }

// The steps have 8 bits in an index. A node after 256 steps would spill into the bits of the
// column.
static constexpr int32_t kMostSteps = 255;

void DispatchTable::Entry::SetUnit(OrNull<Gexon*> itsUnit)
{
    // A null unit leaves the name alone, so the entry doesn't count as free and its place isn't
    // given to another method.
    if (itsUnit && name != itsUnit->m_identity.SimpleName())
        name = itsUnit->m_identity.SimpleName();
    unit = itsUnit;
}

DispatchTable::Entry* DispatchTable::FindEntry(DispatchPlace index) const
{
    const int32_t column = ColumnOf(index);
    Node* node = column >= 0 && column < NumColumns() ? m_columns[column].get() : nullptr;
    // A chain may be shorter than the index asks for, because nodes are added to a class's copy
    // only when an entry there is set. The walk then ends at null, and so does the result.
    for (int32_t steps = StepsOf(index); node && steps; steps--)
        node = node->next.get();
    return node && EntryOf(index) < int32_t(node->entries.size()) ? &node->entries[EntryOf(index)] : nullptr;
}

Gexon* DispatchTable::GetDispatchEntryUnit(DispatchPlace index) const
{
    const Entry* const entry = FindEntry(index);
    return entry ? entry->unit.load() : nullptr;
}

DSHeader* DispatchTable::GetDispatchReservedDSH(DispatchPlace index) const
{
    const Gexon* const unit = GetDispatchEntryUnit(index);
    const DataSpace* const dataSpace = unit ? unit->m_execution.dataBlock : nullptr;
    return dataSpace ? dataSpace->Header() : nullptr;
}

// -- Searching

template <class Test> int32_t DispatchTable::FindIndex(Test testEntry) const
{
    // The columns copied from the parent come first, so a match there wins over one in the class's
    // own column.
    for (int32_t column = 0; column < NumColumns(); column++) {
        int32_t steps = 0;
        for (const Node* node = m_columns[column].get(); node; node = node->next.get(), steps++)
            for (size_t i = 0; i < node->entries.size(); i++)
                if (testEntry(node->entries[i]))
                    return MakeIndex(column, steps, i);
    }
    return kNoIndex;
}

static bool IsSameMethod(const std::string& a, const std::string& b) { return PathRef::StringsEqual(a, b, kIgnoreCase); }

int32_t DispatchTable::FindDispatchIndexByName(const std::string& fileName) const
{
    // Compares the unit's present name exactly, whereas FindMethod compares the stored name and
    // ignores case. Both skip entries without a unit.
    return FindIndex([&](const Entry& entry) { return entry.unit && entry.unit.load()->m_identity.SimpleName() == fileName; });
}

int32_t DispatchTable::FindMethod(const std::string& fileName) const
{
    return FindIndex([&](const Entry& entry) { return entry.unit && IsSameMethod(entry.name, fileName); });
}

// -- Filling

void DispatchTable::SetDispatchEntry(DispatchPlace index, OrNull<Gexon*> unit)
{
    const int32_t column = ColumnOf(index);
    if (column < 0 || column >= NumColumns())
        return;
    Node* node = m_columns[column].get();
    for (int32_t steps = StepsOf(index); steps; steps--) {
        // Clearing an entry that this table doesn't have yet needs no new nodes.
        if (!node->next && !unit)
            return;
        // The introducing class may have got this node after its column was copied. The node added
        // here has the same size as the one in FindOrAddInLastColumn, so the entry number fits.
        if (!node->next)
            node->next = std::make_unique<Node>(kEntriesInAddedNode);
        node = node->next.get();
    }
    if (EntryOf(index) < int32_t(node->entries.size()))
        node->entries[EntryOf(index)].SetUnit(unit);
}

static std::unique_ptr<DispatchTable::Node> CopyOf(const DispatchTable::Node& source)
{
    // An atomic member can't be copied, so the entries are made empty and filled one by one.
    auto copy = std::make_unique<DispatchTable::Node>(source.entries.size());
    for (size_t i = 0; i < source.entries.size(); i++) {
        copy->entries[i].unit = source.entries[i].unit.load();
        copy->entries[i].name = source.entries[i].name;
    }
    return copy;
}

void DispatchTable::CopyColumnsOf(const DispatchTable& parent)
{
    for (const std::unique_ptr<Node>& column : parent.m_columns) {
        // Points to the pointer to be filled next, first the column's head and then each next, so
        // the head needs no special case.
        std::unique_ptr<Node>* to = &m_columns.emplace_back();
        for (const Node* node = column.get(); node; node = node->next.get()) {
            *to = CopyOf(*node);
            to = &(*to)->next;
        }
    }
}

void DispatchTable::AddColumn(int32_t methodCount)
{
    std::unique_ptr<Node>* to = &m_columns.emplace_back();
    // Runs at least once: a class that introduces no methods still gets a node, with no entries,
    // to which others can be appended. For 600 methods the nodes get 255, 255 and 90 entries.
    do {
        const int32_t count = std::min(methodCount, kMostEntriesInNode);
        *to = std::make_unique<Node>(count);
        to = &(*to)->next;
        methodCount -= count;
    } while (methodCount);
}

void PropagateDispatchEntry(UDClassAPILinkObj* api, DispatchPlace index)
{
    // Doesn't touch the table of the API's own class, which the caller has to fill. Where a child
    // library has no class, only the table is skipped, and the recursion still reaches the APIs
    // below.
    api->SetDispatchIndex(index);
    for (UDClassAPILinkObj* const child : api->ChildAPIs()) {
        if (OMUDClass* const cls = child->GetClassLibrary()->GetClass())
            cls->GetDispatchTable().SetDispatchEntry(index, child->GetKQ());
        PropagateDispatchEntry(child, index);
    }
}

static void FillEntryFromAPI(DispatchTable::Entry* entry, UDClassAPILinkObj* api)
{
    entry->SetUnit(api->GetKQ());
    // Without a unit there is no name from SetUnit, and the entry would still look free to the
    // next search.
    if (!api->GetKQ())
        entry->name = api->MemberName();
}

int32_t DispatchTable::FindOrAddInLastColumn(const std::string& fileName, UDClassAPILinkObj* api)
{
    if (IsEmpty())
        return kNoIndex;
    const int32_t column = NumColumns() - 1;
    int32_t freeIndex = kNoIndex, steps = 0;
    Node* last = nullptr;
    for (Node* node = m_columns[column].get(); node; node = node->next.get(), steps++) {
        last = node;
        for (size_t i = 0; i < node->entries.size(); i++) {
            const int32_t index = MakeIndex(column, steps, i);
            if (node->entries[i].IsFree()) {
                // Remembers only the first free entry and searches on, because the method may
                // already stand further back.
                freeIndex = freeIndex == kNoIndex ? index : freeIndex;
            } else if (IsSameMethod(node->entries[i].name, fileName)) {
                SetDispatchIndexRecursively(api, index);
                return index;
            }
        }
    }
    if (freeIndex == kNoIndex) {
        // After the loop, steps is the number of nodes and thus the position of a new one: with
        // two nodes, the third is reached in 2 steps. With 256 nodes no further index can be
        // expressed.
        if (steps > kMostSteps)
            return kNoIndex;
        last->next = std::make_unique<Node>(kEntriesInAddedNode);
        freeIndex = MakeIndex(column, steps, 0);
    }
    FillEntryFromAPI(FindEntry(freeIndex), api);
    PropagateDispatchEntry(api, freeIndex);
    return freeIndex;
}
