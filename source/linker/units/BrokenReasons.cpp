/*
 * Explains in sentences why a unit can't run. From the given unit it walks the references of the
 * unit's link object and of its data space, names missing refees of the known kinds, and descends
 * into used units that are bad themselves. Where no reason turns up, the unit's flags supply the
 * text. The texts are appended to the caller's vector without duplicates.
 */
#include "linker/units/BrokenReasons.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "linker/graph/LinkTable.h"
#include "linker/units/DSLinkObj.h"
#include "linker/units/KQToKQLinkRef.h"
#include <algorithm>
#include <set>

namespace {

constexpr MgErr kUnknownUnitErr = 42;

class Reasons {
public:
    explicit Reasons(std::vector<std::string>* texts) : m_texts(texts) {}
    MgErr AddAll(Gexon* unit);

private:
    MgErr AddFor(Gexon* unit);
    bool AddForRefs(Gexon* unit, LinkObj* object, MgErr* err);  // true: there was a reason
    void Add(const std::string& text)
    {
        m_found = true;
        if (std::find(m_texts->begin(), m_texts->end(), text) == m_texts->end())
            m_texts->push_back(text);
    }

    std::vector<std::string>* m_texts;
    std::set<Gexon*> m_seen;  // units may call each other
    bool m_found = false;
};

const char* NameOfMissing(const LinkRef* ref)
{
    struct Kind { QuadChar type; const char* name; };
    static constexpr Kind kKinds[] = {
        {kCallRef, "the unit"}, {kProgramReturnRef, "the unit"}, {kPolyRef, "the unit"}, {kControlRef, "the type definition"},
        {MakeQuadChar("DSEF"), "the library function"},
    };
    for (const Kind& kind : kKinds)
        if (ref->GetType() == kind.type)
            return kind.name;
    // A missing refee of another kind doesn't count as a reason, so the unit may still fall back
    // on ReasonOfFlags.
    return nullptr;
}

std::string ReasonOfFlags(const Gexon* unit)
{
    char flags[16];
    std::snprintf(flags, sizeof flags, "%08x", unsigned(unit->m_persistFlags1.GetBits()));
    const std::string& name = unit->m_identity.GetDelimitedName();
    if (unit->m_persistFlags1 & kKQSubKQNotReservable)
        return name + " calls a unit that runs by itself at present";
    if (unit->m_persistFlags1 & (kKQEditorErrors | kKQBadSubKQLink | kKQCompileBad))
        return name + " doesn't fit what it uses, or has errors of its own: it has to be compiled again";
    return name + " cannot run (flags " + flags + ")";
}

bool Reasons::AddForRefs(Gexon* unit, LinkObj* object, MgErr* err)
{
    bool found = false;
    for (AllRefsIterator refs(object->GetRefs()); refs.More(); refs.Next()) {
        const LinkRef* const ref = refs.Current();
        if (!ref->GetRefee()) {
            if (const char* const what = NameOfMissing(ref)) {
                Add(unit->m_identity.GetDelimitedName() + " needs " + what + " " + ref->Identity().GetDelimitedName() + ", which was not found");
                found = true;
            }
        } else if (Gexon* const other = ref->GetRefee()->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(ref->GetRefee()) : nullptr;
                   other && other->m_execution.GetKQExecState() == kKQBad) {
            // The first error is kept, but the walk goes on and collects the remaining reasons.
            const MgErr itsErr = AddFor(other);
            *err = *err ? *err : itsErr;
            // This counts even if the other unit was seen before and added no text. If A and B are
            // both bad only by calling each other, AddFor leaves both without a text, and AddAll
            // then adds the flags of A, where the search began.
            found = true;
        }
    }
    return found;
}

MgErr Reasons::AddFor(Gexon* unit)
{
    // The unit is marked as seen before its references are walked, which ends the recursion in a
    // circle of calls.
    if (unit->m_execution.GetKQExecState() != kKQBad || !m_seen.insert(unit).second)
        return kNoErr;
    LinkObj* const dataSpace = unit->m_execution.dataBlock ? FindDSLinkObjForKQ(unit->m_execution.dataBlock) : nullptr;
    if (!unit->m_linkObj || !dataSpace) {
        DBG_REPORT(kDWarnInternal, "Loaded KQ " << unit << " doesn't have a LinkObj?");
        return kUnknownUnitErr;
    }
    MgErr err = kNoErr;
    // Both walks are separate statements because joining them with || would skip the data space
    // after a first hit.
    const bool inUnit = AddForRefs(unit, unit->m_linkObj, &err);
    const bool inData = AddForRefs(unit, dataSpace, &err);
    if (!inUnit && !inData)
        Add(ReasonOfFlags(unit));
    return err;
}

MgErr Reasons::AddAll(Gexon* unit)
{
    const MgErr err = AddFor(unit);
    // The state is asked again because m_found is also false for a unit that isn't bad, which must
    // get no text.
    if (!err && !m_found && unit->m_execution.GetKQExecState() == kKQBad)
        Add(ReasonOfFlags(unit));  // it is bad by a unit that is bad by this one
    return err;
}

}  // namespace

MgErr GetKQBrokenReasons(Gexon* unit, std::vector<std::string>* reasons)
{
    return CodeOf([=] { return Reasons(reasons).AddAll(unit); });
}
