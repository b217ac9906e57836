// Tables that say which unit implements a method for the class of a value. A method has the same index in the class
// that introduces it and in all descendants. So compiled code gets the index once, and looks up the unit for every
// call.
//
// One mutex guards changes of the tables. Units are looked up without it: an entry that was found under the mutex
// remains at its place until no unit that uses the classes is running. Only the unit in the entry may change, because
// the member may be unloaded and loaded again meanwhile.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include <atomic>
#include <memory>
#include <string>
#include <vector>

// The position of a method in the dispatch tables: column, node and entry, packed into one number. Don't calculate with
// it.
using DispatchPlace = int32_t;

class Gexon;
class OMUDClass;
class UDClassAPILinkObj;
class UDClassLibrary;
struct DSHeader;

// The table of one class. It has a column for each ancestor and one for the class itself. A column is a chain of nodes
// with the methods that this class introduces.
class DispatchTable {
public:
    static constexpr int32_t kNoIndex = -1;
    static constexpr int32_t kMostEntriesInNode = 255, kEntriesInAddedNode = 5;

    struct Entry {
        bool IsFree() const { return name.empty(); }
        void SetUnit(OrNull<Gexon*> itsUnit);  // null: only clears the unit, not the name
        std::atomic<Gexon*> unit = nullptr;
        std::string name;  // name of the member
    };
    struct Node {
        explicit Node(int32_t count) : entries(count) {}
        std::vector<Entry> entries;  // never grows
        std::unique_ptr<Node> next;
    };

    bool IsEmpty() const { return m_columns.empty(); }
    int32_t NumColumns() const { return int32_t(m_columns.size()); }
    void Clear() { m_columns.clear(); }

    Gexon* GetDispatchEntryUnit(DispatchPlace index) const;          // null if there is no unit or no such index
    DSHeader* GetDispatchReservedDSH(DispatchPlace index) const;     // data space of that unit, or null
    int32_t FindDispatchIndexByName(const std::string& fileName) const;  // by the unit's name; -1 if there is none
    // Finds a method that has a unit, by its name in upper or lower case. Returns -1 if there is none.
    int32_t FindMethod(const std::string& fileName) const;

    // These throw std::bad_alloc.
    void SetDispatchEntry(DispatchPlace index, OrNull<Gexon*> unit);  // does nothing if the index is outside of the table
    void CopyColumnsOf(const DispatchTable& parent);
    void AddColumn(int32_t methodCount);
    // Returns the index of a method that the table's class introduces, adding the method if needed. The API, and all
    // APIs that override it, receive the index.
    int32_t FindOrAddInLastColumn(const std::string& fileName, UDClassAPILinkObj* api);

private:
    Entry* FindEntry(DispatchPlace index) const;
    template <class Test> int32_t FindIndex(Test testEntry) const;

    std::vector<std::unique_ptr<Node>> m_columns;
};

void InitDispatchTableMutex();
void UninitDispatchTableMutex();

// OMUDClass::GetDispatchIndex, which any thread may call, builds the tables that it needs. Without memory for them the
// engine stops, because it can't continue with half of the tables.
enum Relatives : uint8_t { kNoRelatives = 0, kAncestors = 1, kDescendants = 2, kAllRelatives = 3 };  // relatives whose tables change, too
bool BuildDispatchTables(OMUDClass* cls, Relatives with);
void ClearDispatchTables(OMUDClass* cls, Relatives with);
void SetDispatchIndexRecursively(UDClassAPILinkObj* api, DispatchPlace indexOrNone);  // also for the APIs that override it
// Like SetDispatchIndexRecursively, but also enters the units of the overriding APIs into the tables of their classes.
// Throws std::bad_alloc.
void PropagateDispatchEntry(UDClassAPILinkObj* api, DispatchPlace index);
// Enters the API's present unit into its class's table. The method must have an index.
void UpdateDispatchEntry(UDClassAPILinkObj* api);
// Returns the index of the older API that newAPI replaces, or -1 if there is none.
DispatchPlace FindKnownIndex(UDClassAPILinkObj* newAPI);

void ResolveImplementingUnit(UDClassAPILinkObj* api);
// Returns the nearest member of that name in the library and its ancestors, or null if that isn't a dispatched method.
Gexon* FindDynamicDispatchMember(OrNull<const UDClassLibrary*> library, const std::string& fileName);
// Returns the index of the first dynamic-dispatch input in the unit's connector pane, or -1 if there is none.
int32_t DynamicDispatchTerminalIndex(OrNull<const Gexon*> unit);
