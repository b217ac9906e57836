// Classes of the objects that refnums stand for. Each class knows its names, parents and events. A class is
// identified by its OM id, never by a name. Class managers keep the classes (see objects/OMClassMgr.h).
//
// These objects are reference-counted: making one gives the caller a reference, and each list that contains it
// holds its own.
#pragma once
#include "core/lists/OMRefList.h"
#include "core/threads/ThMutex.h"
#include "objects/IOMRefType.h"
#include "types/kinds/refnums/TDOMId.h"
#include <memory>
#include <optional>
#include <string>

class OMClass;
class OMRCGenTypeProps;

// Protects the lists of classes, and each class's lists of parents and events. May be taken while holding
// gRefObjMutex, but never the other way round.
ThMutex GetOMClassesMutex();

// True if both ids mean the same class. A null id means none. Unlike comparing types, this doesn't apply the
// classes' own rules.
bool IsSameOMId(const TDROMId& idOrNone, const TDROMId& otherOrNone);

// Names of a class; each may be empty. An empty name is replaced by the data name; then the other empty names are
// replaced by the name.
struct OMNames {
    OMNames(const std::string& name, const std::string& localName, const std::string& dataName, const std::string& extraText = {});

    std::string name;
    std::string localName;
    std::string dataName;  // displayed for data of the class
    std::string extraText;
};

enum OMParentMark : int32_t {
    kOMDerives = 0,
    kOMImplements = 1,  // Bit 0 of a mark. Only parents with mark 0 pass on their events.
};

// A link from a class to a parent, with a reference to the parent.
class OMParent : public IOMRefType {
public:
    OMParent(OrNull<OMClass*> parent, OMParentMark mark);

    OMClass* const parent;
    const OMParentMark mark;

protected:
    ~OMParent() override;
};

class OMFunction : public IOMRefType {
public:
    const std::string& GetName() const { return m_names.name; }
    int32_t GetCode() const { return m_code; }
    virtual bool UniqueIDStringMatchesArg(const std::string& text) const { return false; }

protected:
    OMFunction(const OMNames& names, int32_t eventCode) : m_names(names), m_code(eventCode) {}

private:
    const OMNames m_names;
    const int32_t m_code;
};

class OMMethod : public OMFunction {
protected:
    using OMFunction::OMFunction;
};

class OMEvent : public OMMethod {
public:
    // Notifies everything that waits for the event. eventData comes from the library, and points to a pointer to
    // the event's parameters. Only events of types that libraries define can be fired.
    virtual MgErr Fire(uint32_t session, const TDROMId& id, OrNull<void*> eventData) { return kFailureErr; }

    uint32_t eventCode = 0;  // this field and the next are for generic refnums
    uint32_t eventFlags = 0;

protected:
    using OMMethod::OMMethod;
};

class OMRCEvent : public OMEvent {
public:
    OMRCEvent(const std::string& nameOrNone, int32_t eventCode) : OMEvent(OMNames(nameOrNone, {}, {}), eventCode) {}
};

class OMEventList : public OMRefList<OMEvent*> {
public:
    [[nodiscard]] MgErr InsertSorted(OMEvent* event);  // sorted by name, ignoring case; behind events with an equal name
};

// Marks the classes visited in one search among a class's ancestors. Several paths may lead to the same ancestor,
// and their number can grow quickly, so a search must visit each class only once. Use with the lock of the classes
// held.
class OMAncestorSearch {
public:
    bool Enters(const OMClass& cls) const;  // returns false if the search has visited the class

private:
    static inline uint64_t s_searches = 0;
    const uint64_t m_number = ++s_searches;
};

class OMClass : public IOMRefType {
public:
    // Visits a class and then its ancestors, the last parent first.
    class Visitor {
    public:
        virtual ~Visitor() = default;
        virtual int32_t PreVisit(OMClass* cls) = 0;  // returning 0 stops the whole visit
        virtual void PostVisit(OMClass* cls, Bool32 goesOn) = 0;  // called for each visited class; goesOn is 0 once the visit was stopped
    };

    explicit OMClass(bool noEvents = false);

    // May be called again to change the names. Returns kMemErr if memory runs out.
    [[nodiscard]] MgErr Init(const TDROMId& id, const std::string& nameOrNone, const std::string& localNameOrNone, const std::string& dataNameOrNone);

    virtual bool Equals(const TDROMId& id) const { return IsSameOMId(m_id, id); }
    virtual bool IsClassVisible() const { return !(flags & kHidden); }
    virtual OMClass* LowestVisibleAncestor() const;  // follows the first parents; null if there is none
    virtual bool IsClassAvailable() const { return true; }
    virtual OMRefList<OMParent*>* ParentList() const { return m_parents.get(); }
    virtual OMClass* GetFirstParent() const;
    virtual OMEventList* EventList() const { return m_events.get(); }  // null if the class can't have events

    // For types that libraries define. GetRCProps returns null if the properties of the class manager apply.
    virtual const OMRCGenTypeProps* GetRCProps() const { return nullptr; }
    virtual bool HidesRefnumTerminals() const { return false; }

    const TDROMId& GetId() const { return m_id; }
    // Call only after Init.
    const std::string& GetName() const { return m_names->name; }
    const std::string& GetLocalName() const { return m_names->localName; }
    const std::string& GetDataName() const { return m_names->dataName; }

    [[nodiscard]] MgErr AddEvent(OMEvent* event);  // returns kArgErr if event is null, or the class can't have events
    OMEvent* FindEvent(int32_t eventCode) const;   // searches the parents first; null if there is none
    int32_t Accept(Visitor* visitor);              // returns 0 if the visitor stopped
    bool HasMarkedParent() const;                  // true if it implements a parent

    enum Flags : uint32_t { kHidden = 1, kScene = 2 };
    uint32_t flags = 0;

protected:
    ~OMClass() override;

private:
    friend OMAncestorSearch;
    OMEvent* FindEvent(int32_t eventCode, const OMAncestorSearch& search) const;

    TDROMId m_id;
    std::optional<OMNames> m_names;
    const std::unique_ptr<OMRefList<OMParent*>> m_parents;
    const std::unique_ptr<OMEventList> m_events;
    mutable uint64_t m_lastSearch = 0;
};

inline bool OMAncestorSearch::Enters(const OMClass& cls) const { return std::exchange(cls.m_lastSearch, m_number) != m_number; }

// Length of a list that may be null.
template <class T> int32_t CountOf(OrNull<const OMRefList<T>*> list) { return list ? list->Count() : 0; }
