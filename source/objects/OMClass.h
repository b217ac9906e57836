// The classes of the objects that refnums stand for: each knows its names, the classes it descends from and its events.
// An OM id tells which class it is, never a name. The class managers keep the classes (objects/OMClassMgr.h).
//
// Counted: whoever makes one of these holds a reference, and every list it enters takes its own.
#pragma once
#include "core/lists/OMRefList.h"
#include "core/threads/ThMutex.h"
#include "objects/IOMRefType.h"
#include "types/kinds/refnums/TDOMId.h"
#include <memory>
#include <optional>
#include <string>

// Points to a pointer to an event's parameters.
using LibraryEventData = void*;

class OMClass;
class OMRCGenTypeProps;

// Guards the lists of classes, of their parents and of their events. Asked for while gRefObjMutex is held, never the other
// way round.
ThMutex GetOMClassesMutex();

// Whether both name one class. Null is none. Comparing types asks the classes for their rules; this asks nobody.
bool IsSameOMId(const TDROMId& idOrNone, const TDROMId& otherOrNone);

// An empty name is the data name; then the others take the name where they are empty.
struct OMNames {
    OMNames(const std::string& name, const std::string& localName, const std::string& dataName, const std::string& extraText = {});  // each may be empty

    std::string name;
    std::string localName;
    std::string dataName;  // shown for data of the class
    std::string extraText;
};

enum OMParentMark : int32_t {
    kOMDerives = 0,
    kOMImplements = 1,  // bit 0 of a mark. Only parents without any mark hand down their events
};

// One link from a class to a parent, which it keeps alive.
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
    // Tells those who wait for it. eventData is what the library handed over; only events of its types can be fired.
    virtual MgErr Fire(uint32_t session, const TDROMId& id, OrNull<LibraryEventData> eventData) { return kFailureErr; }

    uint32_t eventCode = 0;  // these are for generic refnums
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
    [[nodiscard]] MgErr InsertSorted(OMEvent* event);  // by name, whatever the case of letters; behind equal ones
};

// One search among the ancestors of a class, under the lock of the classes. Several ways may lead to the same ancestor, and
// so many to the ancestors above that a search must not take them all.
class OMAncestorSearch {
public:
    bool Enters(const OMClass& cls) const;  // false: it has been there

private:
    static inline uint64_t s_searches = 0;
    const uint64_t m_number = ++s_searches;
};

class OMClass : public IOMRefType {
public:
    // Goes to a class and then to its ancestors, the last parent first.
    class Visitor {
    public:
        virtual ~Visitor() = default;
        virtual int32_t PreVisit(OMClass* cls) = 0;  // 0: visits none of its parents, nor any that still wait
        virtual void PostVisit(OMClass* cls, Bool32 goesOn) = 0;  // of every class visited; 0 once one was stopped
    };

    explicit OMClass(bool noEvents = false);

    // The names may be set again. kMemErr
    [[nodiscard]] MgErr Init(const TDROMId& id, const std::string& nameOrNone, const std::string& localNameOrNone, const std::string& dataNameOrNone);

    virtual bool Equals(const TDROMId& id) const { return IsSameOMId(m_id, id); }
    virtual bool IsClassVisible() const { return !(flags & kHidden); }
    virtual OMClass* LowestVisibleAncestor() const;  // along the first parents; null: none
    virtual bool IsClassAvailable() const { return true; }
    virtual OMRefList<OMParent*>* ParentList() const { return m_parents.get(); }
    virtual OMClass* GetFirstParent() const;
    virtual OMEventList* EventList() const { return m_events.get(); }  // null: it can have none

    // Of types that libraries define.
    virtual const OMRCGenTypeProps* GetRCProps() const { return nullptr; }  // null: those of its manager hold
    virtual bool HidesRefnumTerminals() const { return false; }

    const TDROMId& GetId() const { return m_id; }
    // Of a class that was initialised.
    const std::string& GetName() const { return m_names->name; }
    const std::string& GetLocalName() const { return m_names->localName; }
    const std::string& GetDataName() const { return m_names->dataName; }

    [[nodiscard]] MgErr AddEvent(OMEvent* event);  // kArgErr: null, or the class can have none
    OMEvent* FindEvent(int32_t eventCode) const;   // a parent's before its own; null
    int32_t Accept(Visitor* visitor);              // 0: stopped
    bool HasMarkedParent() const;                  // it implements one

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

// A list that may be missing, read in its order.
template <class T> int32_t CountOf(OrNull<const OMRefList<T>*> list) { return list ? list->Count() : 0; }
