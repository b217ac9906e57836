/*
 * Builds, copies and destroys units, and finds them by name, identity or server number. A new unit
 * gets its identity first, and whether it runs here follows from the identity's context. The
 * copying constructor makes only the body of a clone; CloneKQInit must then mark it as a clone and
 * link it to its original. Lookups by name go through the linker's objects, while the search by
 * server number walks the context's chain of units.
 */
#include "units/Gexon.h"
#include "components/IKQLinkerCallbacks.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "linker/graph/LinkTable.h"
#include "units/instances/InstanceNames.h"
#include "units/KQImports.h"
#include "units/clones/CloneNumbers.h"
#include "units/clones/KQClones.h"
#include "units/graph/KQLinkObj.h"
#include "units/KQReservation.h"

// An identity without a context counts as running here.
static bool RunsHere(const LinkIdentity& identity)
{
    const JQContext* const context = identity.GetContext();
    return !context || !context->IsRemoteExecution();
}

Gexon::Gexon(KQTypes kind, const LinkIdentity& identity)
    : m_identity(identity), m_serverKQID(RunsHere(identity)), m_profile(Component<IGeneratedCodeProfiler>::Get().CreateGexonData()),
      m_execution(this, kind, {m_persistFlags1, m_priority, m_prefExecSystem}, GetContext(), RunsHere(identity))
{
    // Counted last, so that a constructor that throws leaves the count alone; the destructor
    // subtracts it again.
    CountUnits(1);
}

// Copies what a clone has in common with its original. Callers, callees, holds and the place in
// the test set start empty, and m_flags3 isn't copied, so IsClone is still false when this
// returns.
Gexon::Gexon(const Gexon& original, const LinkIdentity& identity)
    : m_srcTypes(original.m_srcTypes),
      m_versions(original.m_versions),
      m_identity(identity),
      m_persistFlags1(original.m_persistFlags1),
      m_persistFlags2(original.m_persistFlags2),
      m_flags5(original.m_flags5 & kKQClonesTake5),
      m_flags6(original.m_flags6 & kKQClonesTake6),
      m_codeGenFlags(original.m_codeGenFlags),
      m_instrState(original.m_instrState),
      m_priority(original.m_priority),
      m_prefExecSystem(original.m_prefExecSystem),
      m_signatures(original.m_signatures),
      m_option16(original.m_option16),
      m_modDate(original.m_modDate),
      m_fpData(original.m_fpData, identity.GetContext() == original.GetContext() ? nullptr : identity.GetContext(), this),
      m_docMods(original.m_docMods),
      m_tagData(original.m_tagData),
      m_dstm(original.m_dstm),
      m_cpTM(original.m_cpTM),
      m_secondaryTD(original.m_secondaryTD),
      m_instances{original.m_instances.table, 0},
      m_serverKQID(RunsHere(identity)),
      m_execution(this, original.Kind(), {m_persistFlags1, m_priority, m_prefExecSystem}, GetContext(), RunsHere(identity))
{
    // The clone uses the original's code block; CloneKQUninit clears the pointer again.
    m_execution.codeBlock = original.m_execution.codeBlock;
    m_execution.execState = original.m_execution.execState;
    m_execution.freeRun = original.m_execution.freeRun;
    // Only a clone that runs remotely takes over this mark; one that runs here starts without it.
    m_execution.compiledForDifferentCodeID = original.m_execution.compiledForDifferentCodeID && !RunsHere(identity);

    // Owns the copied list until the release below, so that an exception frees it; m_objTypes is
    // just a plain pointer.
    std::unique_ptr<TMTypeList> objTypes;
    // If the original has no separate list, m_objTypes stays at the clone's own m_srcTypes.
    // Copying the pointer would make it point into the original.
    if (original.m_objTypes != &original.m_srcTypes)
        objTypes = std::make_unique<TMTypeList>(*original.m_objTypes);
    // Get doesn't create a debugger, so a clone gets one here only if its original already has
    // one.
    if (original.m_debugger.Get())
        m_debugger.Publish(std::unique_ptr<IDebugger>(Component<IEditor>::Get().CreateDebugger(this, GetContext(), RunsHere(identity), true)));
    // Must come before MoveTypesToContext, which walks the list through m_objTypes.
    if (objTypes)
        m_objTypes = objTypes.get();
    if (GetContext() != original.GetContext())
        MoveTypesToContext();
    // Nothing may throw from here on: the destructor wouldn't run.
    (void)objTypes.release();
    CountUnits(1);
    m_profile = Component<IGeneratedCodeProfiler>::Get().CreateGexonData();
}

Gexon::~Gexon()
{
    CountUnits(-1);
    UnlistCalledClones(this);
    // m_objTypes often points at the member m_srcTypes, which must not be deleted.
    if (m_objTypes != &m_srcTypes)
        delete m_objTypes;
    if (m_profile)
        Component<IGeneratedCodeProfiler>::Get().DestroyGexonData(m_profile);
}

// Gives the unit types of its own where they name a context, because all units that use a type share it.
void Gexon::MoveTypesToContext()
{
    const auto moved = [this](const TDR& td) {
        TDW own = td.CloneOrCheckOut();
        own.SetContextRecursive(GetContext());
        return own.CheckIn();
    };
    m_cpTM = moved(m_cpTM);
    m_secondaryTD = moved(m_secondaryTD);
    for (TMTypeList* list : {&m_srcTypes, m_objTypes}) {
        for (int32_t i = 0; i < list->GetNumTypes(); i++) {
            const TDR td(list->GetTD(i));
            // Types that name no context can stay shared with other units.
            if (td.HoldsContext())
                OrThrow(list->SetTD(i + 1, moved(td).GetTDImpPtr()));
        }
    }
}

Gexon* Gexon::CreateClone(const LinkIdentity&, int32_t)
{
    DBG_REPORT(kDWarn, "Tried to clone an unsupported KQ type:" << m_identity.GetDelimitedName().c_str());
    return nullptr;
}

IDebugger* Gexon::GetDebugger()
{
    IDebugger* const debugger = m_debugger.Get();
    // The kind matters only while there is no debugger yet; one already published is returned for
    // any kind.
    if (debugger || !IsStandardFamily(Kind()))
        return debugger;
    return m_debugger.Publish(std::unique_ptr<IDebugger>(Component<IEditor>::Get().CreateDebugger(this, GetContext(), RunsHere(m_identity), false)));
}

bool Gexon::IsInLibrary() const
{
    // Asks the original, because a clone's own name is a number. A name of two parts, library and
    // unit, counts as in a library; a name of one part doesn't.
    return !IsEmbeddedInstance() && GetOriginal()->m_identity.GetName().GetNumParts() > 1;
}

bool Gexon::IsClassMember() const { return m_library && m_library->Is(kClassLinkObjType); }

bool Gexon::IsEmbeddedInstance() const
{
    // The flag alone isn't enough. Without an owner link, the identity must show that the unit is
    // an instance.
    return IsEmbedded() && (HasInstanceOwner() || IsEmbeddedInstanceIdentity(m_identity));
}

Gexon* FindKQByName(const QualifiedName& name, OrNull<const JQContext*> context)
{
    return Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj(LinkObjFindByName(name, context, kAnyKQLinkObjType));
}

Gexon* FindKQByIdentity(const LinkIdentity& identity)
{
    return Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj(LinkObjFindByName(identity, kAnyKQLinkObjType));
}

Gexon* FindOriginalKQByIdentity(const LinkIdentity& identity)
{
    Gexon* unit = Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj(LinkObjFindByNameEx(identity, kAnyKQLinkObjType));
    return unit ? unit->GetOriginal() : nullptr;
}

// Finds the unit with this server number. The numbers are compared unsigned: half of them are negative for callers
// that keep them signed.
Gexon* FindKQFromServerKQID(int32_t serverKQIDOrNone, OrNull<JQContext*> context)
{
    // Zero means no number, and must not match a unit whose published number is zero.
    if (!serverKQIDOrNone || !context)
        return nullptr;
    Gexon* unit = context->FirstKQ();
    // The cast lets a signed caller's -1 match the number 4294967295. The walk takes time in
    // proportion to the units in the context.
    while (unit && unit->m_serverKQID.PublishedId() != uint32_t(serverKQIDOrNone))
        unit = unit->m_testSet.next;
    return unit;
}

bool IsKQLinkObjPersist2Bit27(OrNull<LinkObj*> object)
{
    Gexon* unit = object && object->Is(kAnyKQLinkObjType) ? Component<IKQLinkerCallbacks>::Get().GetKQForLinkObj(object) : nullptr;
    return unit && unit->HasPersist2Bit27();
}

DebugStream& DbgStreamPrintKQ(DebugStream& stream, OrNull<const Gexon*> unit)
{
    if (!unit)
        return stream << "[KQ \"\" (NULL)]";
    // Prints only the low 32 bits of the address: 0x7FF612345678 appears as 0x12345678, so two
    // units can look alike.
    const DbgFmtHex address(unsigned(reinterpret_cast<uintptr_t>(unit)), "0x%08X");
    return stream << "[KQ \"" << unit->m_identity.GetDelimitedName().c_str() << "\" (" << address << ")]";
}

std::string GetKQDebugString(OrNull<const Gexon*> unit)
{
    DebugStream text("", 0, "", kDPrintf);
    return (text << unit).Text();
}
