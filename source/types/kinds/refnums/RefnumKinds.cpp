/*
 * Maps refnum kinds to the factories for their descriptors and OM ids. RegisterRefnumFactories
 * copies the constant table kKinds into two arrays indexed by kind, which the lookup functions
 * read. Until then, and again after ClearRefnumFactories, an entry is null unless it was
 * registered singly.
 */
#include "types/kinds/refnums/RefnumKinds.h"
#include "core/DebugStream.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/refnums/TDDotNet.h"
#include "types/kinds/refnums/TDEventRefnums.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include "types/kinds/refnums/TDSimpleRefnum.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/refnums/TDVarConfRefnum.h"
#include <algorithm>
#include <initializer_list>

// The arrays don't own the factories: clearing or replacing an entry deletes nothing, so a
// registered factory must outlive its entry.
static TDRefnumFactory* gRefnumFactories[kRefnumFactories];
static TDOMIdFactory* gDAZuFactories[kRefnumFactories];

struct KindLine {
    RefnumKind kind;
    TDRefnumFactory* refnum;
    TDOMIdFactory* daZu;
};

// A new kind needs a line here or in one of the two macro lists, and its number must be below
// kRefnumFactories. Several kinds can share one OM id factory.
static constexpr std::initializer_list<KindLine> kKinds = {
#define TD_LINE(name, isKind) {kRef##name, &g##name##RefnumFactory, &gBasicDAZuFactory},
    TD_SIMPLE_REFNUMS(TD_LINE)
#undef TD_LINE
#define TD_LINE(name, isKind) {kRef##name, &g##name##RefnumFactory, &gContainerDAZuFactory},
    TD_CONTAINER_REFNUMS(TD_LINE)
#undef TD_LINE
    {kRefJQObj, &gJQObjRefnumFactory, &gJQObjDAZuFactory},
    {kRefAuto, &gAutoRefnumFactory, &gAutoDAZuFactory},
    {kRefOcul, &gOculRefnumFactory, &gIOOMIdFactory},
    {kRefVarConf, &gVarConfRefnumFactory, nullptr},  // files never contain its OM ids without their refnum
    {kRefVisa, &gVisaRefnumFactory, &gIOOMIdFactory},
    {kRefIVI, &gIVIRefnumFactory, &gIVIOMIdFactory},
    {kRefUserDefined, &gUserDefinedRefnumFactory, &gUserDefinedDAZuFactory},
    {kRefUserDefinedTag, &gUserDefinedTagRefnumFactory, &gUserDefinedDAZuFactory},
    {kRefEventReg, &gEventRegRefnumFactory, &gEventRegDAZuFactory},
    {kRefCallback, &gCallbackRefnumFactory, &gIOOMIdFactory},
    {kRefUDClassInst, &gUDClassInstFactory, &gUDClassInstDAZuFactory},
    {kRefDotNet, &gDotNetRefnumFactory, &gDotNetDAZuFactory},
    {kRefUserDefinedTagFlatten, &gUserDefinedTagFlattenRefnumFactory, &gUserDefinedDAZuFactory},
};

template <class Factory> static void Register(Factory* (&factories)[kRefnumFactories], uint32_t kind, Factory* factory, const char* what)
{
    if (kind >= kRefnumFactories) {
        DBG_REPORT(kDWarn, "Registering an invalid " << what << " factory");
        return;
    }
    // Only reports; the new factory still replaces the old one. A null entry counts as
    // unregistered, as for the OM ids of kRefVarConf.
    if (factories[kind])
        DBG_REPORT(kDWarn, "Reregistering a " << what << " factory");
    factories[kind] = factory;
}

void RegisterRefnumFactory(uint32_t refnumKind, TDRefnumFactory* factoryToKeep) { Register(gRefnumFactories, refnumKind, factoryToKeep, "refnum"); }
void RegisterDAZuFactory(RefnumKind kind, TDOMIdFactory* factoryToKeep) { Register(gDAZuFactories, uint16_t(kind), factoryToKeep, "DAZu"); }

// The cast turns a negative kind into a large number, such as -1 into 65535, so one comparison
// rejects both ends of the range.
TDRefnumFactory* RefnumFactoryOf(RefnumKind kind) { return uint16_t(kind) < kRefnumFactories ? gRefnumFactories[kind] : nullptr; }
TDOMIdFactory* DAZuFactoryOf(RefnumKind kind) { return uint16_t(kind) < kRefnumFactories ? gDAZuFactories[kind] : nullptr; }

// Running this twice without ClearRefnumFactories in between reports the factories as
// reregistered.
void RegisterRefnumFactories()
{
    for (const KindLine& line : kKinds) {
        RegisterRefnumFactory(line.kind, line.refnum);
        RegisterDAZuFactory(line.kind, line.daZu);
    }
}

void ClearRefnumFactories()
{
    std::fill(std::begin(gRefnumFactories), std::end(gRefnumFactories), nullptr);
    std::fill(std::begin(gDAZuFactories), std::end(gDAZuFactories), nullptr);
}
