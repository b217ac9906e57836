// Which unit implements a method for the class of a value. A method has one index in the class that introduces it and in all
// that descend from it, so that code asks for the index once, and for the unit with every call.
//
// One mutex guards the tables. Units are looked up without it: what was asked for under it has its place, and stays there
// until no unit that uses the classes runs any more. Only the unit at that place follows the API, whose member may leave memory and
// come back meanwhile.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include <atomic>
#include <memory>
#include <string>
#include <vector>

// Where a method lies in the dispatch tables, as they give it: column, node and entry in one number. Nobody counts through them.
using DispatchPlace = int32_t;

class Gexon;
class OMUDClass;
class UDClassAPILinkObj;
class UDClassLibrary;
struct DSHeader;

// One column for each ancestor and one for the class itself, with a chain of nodes that hold the methods it introduces.
class DispatchTable {
public:
    static constexpr int32_t kNoIndex = -1;
    static constexpr int32_t kMostEntriesInNode = 255, kEntriesInAddedNode = 5;

    struct Entry {
        bool IsFree() const { return name.empty(); }
        void SetUnit(OrNull<Gexon*> itsUnit);  // null: keeps the name
        std::atomic<Gexon*> unit = nullptr;
        std::string name;  // of the member
    };
    struct Node {
        explicit Node(int32_t count) : entries(count) {}
        std::vector<Entry> entries;  // never grows
        std::unique_ptr<Node> next;
    };

    bool IsEmpty() const { return m_columns.empty(); }
    int32_t NumColumns() const { return int32_t(m_columns.size()); }
    void Clear() { m_columns.clear(); }

    Gexon* GetDispatchEntryUnit(DispatchPlace index) const;          // null: none, or no such index
    DSHeader* GetDispatchReservedDSH(DispatchPlace index) const;     // of that unit; null
    int32_t FindDispatchIndexByName(const std::string& fileName) const;  // of a unit; -1
    int32_t FindMethod(const std::string& fileName) const;               // that has a unit, whatever the case of its name; -1

    // These throw std::bad_alloc.
    void SetDispatchEntry(DispatchPlace index, OrNull<Gexon*> unit);  // outside of the table: nothing
    void CopyColumnsOf(const DispatchTable& parent);
    void AddColumn(int32_t methodCount);
    // The place of a method that the table's class introduces. The API and those that override it get the index.
    int32_t FindOrAddInLastColumn(const std::string& fileName, UDClassAPILinkObj* api);

private:
    Entry* FindEntry(DispatchPlace index) const;
    template <class Test> int32_t FindIndex(Test testEntry) const;

    std::vector<std::unique_ptr<Node>> m_columns;
};

void InitDispatchTableMutex();
void UninitDispatchTableMutex();

// OMUDClass::GetDispatchIndex, which any thread may ask, makes the tables that it needs. Without memory there is no way on: the
// engine stops.
enum Relatives : uint8_t { kNoRelatives = 0, kAncestors = 1, kDescendants = 2, kAllRelatives = 3 };  // whose tables change with the class's own
bool BuildDispatchTables(OMUDClass* cls, Relatives with);
void ClearDispatchTables(OMUDClass* cls, Relatives with);
void SetDispatchIndexRecursively(UDClassAPILinkObj* api, DispatchPlace indexOrNone);  // and of those that override it
void PropagateDispatchEntry(UDClassAPILinkObj* api, DispatchPlace index);  // also their units into the tables of their classes; throws
void UpdateDispatchEntry(UDClassAPILinkObj* api);  // its class's table gets the unit that it has now. Its method has an index
DispatchPlace FindKnownIndex(UDClassAPILinkObj* newAPI);  // of an API that this one takes the place of; -1: none

void ResolveImplementingUnit(UDClassAPILinkObj* api);
// The nearest member of that name, when it is dispatched; null.
Gexon* FindDynamicDispatchMember(OrNull<const UDClassLibrary*> library, const std::string& fileName);
int32_t DynamicDispatchTerminalIndex(OrNull<const Gexon*> unit);  // the first such input of its connector pane; -1
