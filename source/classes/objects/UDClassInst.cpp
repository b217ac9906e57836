/*
 * Makes, copies, compares and releases values of user-defined classes. A value points to a record
 * with its class and its data. It may share the record that holds the default of its class, until
 * SeparateFromDefaultDefault gives it a copy of its own. Values count in the inflation count of
 * their class whether they share or not, so a new value is counted before the old one is released.
 * When the last value goes, the releasing thread may post a check to the main thread, which
 * unloads what nothing needs any more.
 */
#include "classes/objects/UDClassInst.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/ClassTypes.h"
#include "classes/objects/FlatValues.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "data/space/CompareData.h"
#include "exec/dataspace/CodeMsg.h"
#include "linker/close/AutoCloseOperation.h"
#include "platform/StackRoom.h"
#include "types/core/variants/TagDataTable.h"
#include "units/Gexon.h"

bool UDClassInstPtr::IsDefaultDefaultOf(OrNull<const OMUDClass*> cls) const { return cls && instance == cls->DefaultDefault().instance; }

bool UDClassInstPtr::IsDefaultDefault() const
{
    if (!instance)
        DBG_REPORT(kDWarn, "ptr is NULL, must be default-default");
    return !instance || IsDefaultDefaultOf(instance->cls);
}

// The value then shares the default's data. It has to be separated before anything is written to
// it, or the default would change for the whole class.
void UDClassInstPtr::PointToDefaultDefault(OMUDClass* cls)
{
    cls->CountInflation();  // counted first: the old value may be the last of the same class
    (void)Deflate(true);
    instance = cls->DefaultDefault().instance;
}

// -- Making

MgErr UDClassInstPtr::NewZeroed(OMUDClass* cls)
{
    // A class without data still gets 1 byte, so a null block means that there is no memory.
    void* const block = DSNewPClr(std::max(1, cls->GetAllLvlTDR().DataSize()));
    UDClassInstRecord* const made = block ? new (std::nothrow) UDClassInstRecord{block, cls} : nullptr;
    if (!made)
        DSDisposePtr(block);
    instance = made;
    return made ? kNoErr : kMemErr;
}

// Copies the default values of the class's own level from its control.
static MgErr CopyControlDefaults(OMUDClass* cls, void* to)
{
    const TDR type = cls->GetOneLvlTDR();
    Gexon* const control = cls->GetControlKQ();
    const JQContext* const context = cls->GetIdentity().GetContext();
    if (!(control->m_flags4 & kKQDataInTags)) {
        // A damaged control may have no elements or no default data.
        const void* const values = control->m_fpData.NumDCOs() ? control->m_fpData.GetDefaultDataPtr(0) : nullptr;
        return values ? type.CopyData(values, to, context, 0) : kArgErr;
    }
    // Only a stored size that can be read and is 0 or less stops the copy. If the tag is missing
    // or unreadable, size stays 1 and the data tag decides.
    int32_t size = 1;
    if (const auto stored = GetControlTag(control, "JQClassPrivateDataDfltDataSize"); stored && !stored->GetI32(&size) && size <= 0)
        return kArgErr;
    const auto values = GetControlTag(control, "JQClassPrivateDataDfltData");
    return values ? values->GetContents(to, type) : kNotFoundErr;
}

MgErr UDClassInstPtr::InflateForOMUDClass(OMUDClass* cls, OrNull<OMUDClass*> parent)
{
    // Goes from the general to the particular: defaults of the types, then the parent's defaults
    // over the inherited levels, then the control's defaults over the class's own level. Without a
    // parent only the first step applies.
    MgErr err = NewZeroed(cls);
    if (!err)
        err = cls->GetAllLvlTDR().InflateDefData(instance->data, kForNewDatum, kClearsFirst);
    if (!err && parent && cls->HasInheritedLevels())
        err = parent->GetAllLvlTDR().CopyData(parent->GetDefaultData(), instance->data, cls->GetIdentity().GetContext(), 0);
    if (!err && parent && cls->LevelIndex() != OMUDClass::kNoLevel)
        err = CopyControlDefaults(cls, cls->GetOneLvlData(instance->data));
    // This record was never counted as a value, so it is freed with DeflateClassDefault and not
    // with Deflate, which would count down. If NewZeroed failed, there is no record and nothing is
    // freed.
    if (err) {
        DBG_REPORT(kDWarnInternal, "Error in UDClassInstPtr::InflateForOMUDClass. err=" << err);
        (void)DeflateClassDefault();
    }
    return err;
}

// -- Data of all levels

static bool HasCompiledProcs(const OMUDClass& cls, OrNull<const Gexon*> control)
{
    return !cls.IsPlaceholder() && control && !(control->m_instrState & (kKQNotReady | kKQCompileAgain)) && !(control->m_persistFlags1 & kKQChanged) && control->m_execution.dataBlock;
}

// Has to work for values that hold others in a chain of any length.
MgErr OMUDClass::CopyLevels(const void* from, void* to) const
{
    if (!GetParentClass())
        return kNoErr;  // the topmost class of all has no data
    return CodeOf([&] {
        return WithStackLeft([&]() -> MgErr {
            const ControlUse use(*this);
            // Copying by type covers all levels at once, so the recursion ends here. Otherwise
            // each class copies its own level after its parent's: Circle calls Shape, Shape calls
            // the topmost class, which returns at once, and then Shape's and Circle's levels are
            // copied.
            if (!HasCompiledProcs(*this, use.control))
                return m_allLvlTDR.CopyData(from, to, m_identity.GetContext(), 0);
            const MgErr err = GetParentClass()->CopyLevels(from, to);
            if (err || m_levelIndex == kNoLevel)
                return err;
            return CallFPDCOCopyProc(use.control->m_execution.dataBlock, 0, GetOneLvlData(const_cast<void*>(from)), GetOneLvlData(to));
        });
    });
}

bool OMUDClass::LevelsEqual(const void* a, const void* b) const
{
    return !GetParentClass() || IsEqualData(m_allLvlTDR, a, b);
}

MgErr OMUDClass::ComputeInstanceSize()
{
    UDClassInstPtr datum;
    datum.PointToDefaultDefault(this);
    // Measures by making a value and taking the size that its release reports. If the separation
    // fails, the value still shares the default and the size becomes 0. Passing false keeps this
    // trial from unloading the class.
    const MgErr err = datum.SeparateFromDefaultDefault();
    m_instanceSize = datum.Deflate(false);
    return err;
}

// On entry instance->data belongs to the value being copied. It is replaced only after the copy
// has succeeded, so after a failure the caller must delete just the record and leave its data
// alone.
MgErr UDClassInstPtr::AllocAndCopyLevels()
{
    const TDR type = instance->cls->GetAllLvlTDR();
    void* const block = DSNewPClr(std::max(1, type.DataSize()));
    if (!block)
        return kMemErr;
    if (const MgErr err = instance->cls->CopyLevels(instance->data, block)) {
        (void)type.DeflateDatum(block, true);
        DSDisposePtr(block);
        return err;
    }
    instance->data = block;
    return kNoErr;
}

MgErr UDClassInstPtr::SeparateFromDefaultDefault()
{
    if (!instance || !IsDefaultDefault())
        return kNoErr;
    // Kept so that the value can share again if the copy fails. The inflation count doesn't
    // change, since the value was already counted.
    UDClassInstRecord* const shared = instance;
    instance = new (std::nothrow) UDClassInstRecord(*shared);
    const MgErr err = instance ? AllocAndCopyLevels() : kMemErr;
    if (err) {
        delete instance;
        instance = shared;
    }
    return err;
}

// -- Copying

MgErr UDClassInstPtr::CopyInSameContext(const UDClassInstPtr& from, UDClassInstPtr* to)
{
    OMUDClass* const cls = from.GetClass();
    // For two values of one class there are three cases: both share the default and nothing is
    // left to do; the target has data of its own and is overwritten in place; or only the target
    // shares, and it needs a new record like a value of another class. A failure in place can
    // leave the target partly changed, while a new record replaces it only when complete.
    if (to->GetClass() == cls) {
        const bool isShared = to->IsDefaultDefault(), isSourceShared = from.IsDefaultDefault();
        if (isShared && isSourceShared)
            return kNoErr;
        if (!isShared)
            return to->GetData() == from.GetData() ? kNoErr : cls->CopyLevels(from.GetData(), to->GetData());
    }
    UDClassInstPtr copy{new (std::nothrow) UDClassInstRecord(*from.instance)};
    if (const MgErr err = copy.instance ? copy.AllocAndCopyLevels() : kMemErr) {
        delete copy.instance;
        return err;
    }
    cls->CountInflation();
    return SwapAndDeflate(&copy, to, kNoErr);
}

// Releases *a in both cases: after a success it holds the old value of *b, after a failure the
// unfinished new one, and *b is unchanged.
MgErr UDClassInstPtr::SwapAndDeflate(UDClassInstPtr* a, UDClassInstPtr* b, MgErr err)
{
    if (!err)
        std::swap(a->instance, b->instance);
    (void)a->Deflate(true);
    return err;
}

// The copy keeps the source's class by name, looked up in the chosen context. A Circle copied to a
// type Shape of another context becomes that context's Circle, provided that it descends from that
// Shape or one of the two is a placeholder.
MgErr UDClassInstPtr::CopyCORE(const UDClassInstPtr& from, UDClassInstPtr* to, OMUDClass* target, OrNull<const JQContext*> contextOrOwn)
{
    if (!target)
        return kMemErr;
    if (!contextOrOwn || contextOrOwn == AnyContext())
        contextOrOwn = target->GetIdentity().GetContext();
    if (!contextOrOwn || contextOrOwn == AnyContext())
        contextOrOwn = from.GetClass()->GetIdentity().GetContext();
    OMUDClass* cls = nullptr;
    if (AddOrGetClass(from.GetClass()->GetIdentity().GetName(), contextOrOwn, &cls, kFindClassOnly))
        return kMemErr;
    const FoundClass held(cls);
    if (!cls->IsPlaceholder() && !target->IsPlaceholder() && cls->CheckIsSameOrDescendant(target))
        return kNotSupportedErr;
    if (cls == from.GetClass())
        return CopyInSameContext(from, to);
    UDClassInstPtr copy;
    return SwapAndDeflate(&copy, to, CopyThroughFlatData(from, &copy, cls));
}

MgErr UDClassInstPtr::Copy(const UDClassInstPtr& from, UDClassInstPtr* to, OrNull<const JQContext*> contextOrOwn)
{
    if (!from) {
        DBG_REPORT(kDWarn, "NULL ptr.  'this' has not been inflated!");
        return kArgErr;
    }
    const JQContext* const own = from.GetClass()->GetIdentity().GetContext();
    // Without a context, the value already in *to decides; if there is none, the copy stays in the
    // source's context.
    if (!contextOrOwn)
        contextOrOwn = *to ? to->GetClass()->GetIdentity().GetContext() : own;
    if (own == contextOrOwn || own == AnyContext() || contextOrOwn == AnyContext())
        return CopyInSameContext(from, to);
    OMUDClass* cls = nullptr;
    if (const MgErr err = AddOrGetClass(from.GetClass()->GetIdentity().GetName(), contextOrOwn, &cls, kFindOrMakePlaceholder))
        return err;
    const FoundClass held(cls);
    return CopyCORE(from, to, cls, contextOrOwn);
}

MgErr UDClassInstPtr::CopyFromOtherType(const UDClassInstPtr& from, UDClassInstPtr* to, const TDR& classType)
{
    if (!classType.IsUDClassInst())
        return kNotSupportedErr;
    if (!from)
        return kArgErr;
    OMUDClass* cls = nullptr;
    if (const MgErr err = AddOrGetClass(classType, nullptr, &cls, kFindOrMakePlaceholder))
        return err;
    const FoundClass held(cls);
    return CopyCORE(from, to, cls, cls->GetIdentity().GetContext());
}

MgErr UDClassInstPtr::ReinitToDefaultDefault(const TDR& classType)
{
    OMUDClass* cls = nullptr;
    if (const MgErr err = AddOrGetClass(classType, nullptr, &cls, kFindOrMakePlaceholder)) {
        DBG_REPORT(kDAbort, "Cannot reinitialize to default default.");
        return err;
    }
    // Holds the class until the value is counted in it. A placeholder made by the search would
    // otherwise be removed again as unused.
    const FoundClass held(cls);
    PointToDefaultDefault(cls);
    return SeparateFromDefaultDefault();
}

MgErr UDClassInstPtr::ResetForZeroIteration(const UDClassInstPtr& pattern)
{
    OMUDClass* const cls = pattern.GetClass();
    if (!cls)
        return kArgErr;
    // Data of the value's own are overwritten with the default, which saves a new block. If that
    // copy fails, the value goes back to the shared default and is separated afresh. The pattern
    // gives only its class, not its data.
    if (GetClass() == cls && !IsDefaultDefault() && !cls->CopyLevels(cls->GetDefaultData(), GetData()))
        return kNoErr;
    if (!IsDefaultDefaultOf(cls))
        PointToDefaultDefault(cls);
    return SeparateFromDefaultDefault();
}

MgErr UDClassInstPtr::AdoptFlatData(UHandle* flatGivenAway)
{
    // Separated first, or the handle would end up in the shared default. The class data must begin
    // with a handle. The one given away is used up in any case: after the swap the value's former
    // handle is disposed of, after an error the new one.
    const MgErr err = SeparateFromDefaultDefault();
    if (!err)
        std::swap(*static_cast<UHandle*>(GetData()), *flatGivenAway);
    DSDisposeHandleAndClear(flatGivenAway);
    return err;
}

// -- Comparing

bool UDClassInstPtr::NotEqual(const UDClassInstPtr& a, const UDClassInstPtr& b)
{
    if (a.instance == b.instance)
        return false;
    return a.GetClass() != b.GetClass() || !a.GetClass()->LevelsEqual(a.GetData(), b.GetData());
}

// Compares the data of the common ancestor first. If these are equal, an ancestor comes before its descendants, and other relatives are
// ordered by name.
int32_t UDClassInstPtr::CompareData(const UDClassInstPtr& a, const UDClassInstPtr& b)
{
    OMUDClass *const first = a.GetClass(), *const second = b.GetClass();
    // Null comes first: if only a is null the result is 0 - 1 = -1, if only b is null 1 - 0 = 1,
    // and for the same record 0.
    if (a.instance == b.instance || !first || !second)
        return int32_t(bool(first)) - int32_t(bool(second));
    OMUDClass* const common = first == second ? first : OMUDClass::CommonAncestor(first, second);
    if (common)
        if (const int32_t order = CompareDataTDR(common->GetAllLvlTDR(), a.GetData(), b.GetData()); order || first == second)
            return order;
    if (common == first || common == second)
        return common == first ? -1 : 1;
    // The names compared are those just below the common ancestor. If Round and Box descend from
    // Shape, a Circle below Round is ordered against a Box by the names Round and Box, so the
    // classes of one branch stay together.
    const OMUDClass* const left = common ? OMUDClass::ChildOnPathTo(common, first) : first;
    const OMUDClass* const right = common ? OMUDClass::ChildOnPathTo(common, second) : second;
    return left->GetIdentity().GetName().Compare(right->GetIdentity().GetName());
}

// -- Releasing

int32_t UDClassInstPtr::FreeInstance()
{
    const TDR type = instance->cls->GetAllLvlTDR();
    // With 24 bytes of data, a record of 32 and 100 reported by DeflateDatum, the result is 156.
    const int32_t size = type.DataSize() + int32_t(sizeof(UDClassInstRecord)) + type.DeflateDatum(instance->data, true);
    DSDisposePtr(instance->data);
    delete std::exchange(instance, nullptr);
    return size;
}

int32_t UDClassInstPtr::DeflateClassDefault() { return instance ? FreeInstance() : 0; }

// Runs on the main thread, which owns classes and libraries. Unloads the class if it has no more data. Values can be released on any
// thread, which then posts this.
static void UnloadProc(OMUDClass* cls)
{
    if (cls->IsRemovedWhenUnused())
        return OMUDClassMgr::RemoveUnused(cls);
    const AutoRelease<OMUDClass> held(cls);
    // Ended before the users are looked at, so that a release meanwhile can ask for another check.
    cls->EndUnloading();
    UDClassLibrary* const library = OMUDClassMgr::MMgr ? cls->GetLibrary() : nullptr;
    if (library && !library->HasUsers()) {
        const AutoCloseOperation closing;
        library->PurgeFamily();
    }
}

// Returns true if the main thread has to check whether the class is still needed. Otherwise releases the caller's reference. Both happen
// under the lock, so that the main thread either sees the reference released or is asked to check again.
static bool EndsUse(OMUDClass* cls)
{
    const ThMutexHolder lock(GetOMClassesMutex());
    if (cls->ClassHoldingInflationCount() <= 0 && cls->BeginUnloading())
        return true;
    cls->Release();
    return false;
}

void ReleaseUnused(OMUDClass* cls)
{
    // While the engine ends, posted work isn't done any more, and classes are deleted with their contexts.
    if (EndsUse(cls) && (Component<IJQMain>::Get().IsAppExiting() || PostWork<UnloadProc>({.disturbs = Disturbs::kCalls}, cls))) {
        // UnloadProc won't run, so its duties are done here: the mark is ended and the reference
        // released.
        cls->EndUnloading();
        cls->Release();
    }
}

void LookWhoNeeds(OMUDClass* cls)
{
    if (Component<IJQMain>::Get().IsAppExiting() || !cls->BeginUnloading())
        return;
    // UnloadProc takes over a reference. The caller keeps its own, unlike in ReleaseUnused.
    cls->AddRef();
    if (PostWork<UnloadProc>({.disturbs = Disturbs::kCalls}, cls)) {
        cls->EndUnloading();
        cls->Release();
    }
}

int32_t UDClassInstPtr::Release(bool mayUnload)
{
    OMUDClass* const cls = instance->cls;
    cls->AddRef();  // the last value may be all that keeps the class
    AutoRelease<OMUDClass> held(cls);
    // The data are freed before the count goes down, so that the class still counts as used while
    // its type is needed.
    const int32_t size = IsDefaultDefault() ? 0 : FreeInstance();
    instance = nullptr;
    const int32_t left = cls->CountDeflation();
    if (left < 0)
        DBG_REPORT(kDWarn, "mInflationCount went below zero (" << left << ") for OMUDClass: " << cls->GetIdentity());
    // The main thread doesn't remove such a class while there are references to it. So it has to check again after each release.
    if (mayUnload && (cls->IsRemovedWhenUnused() || (cls->ClassHoldingInflationCount() <= 0 && cls->HasLibrary())))
        ReleaseUnused(held.Detach());
    return size;
}

// Values can hold others in a chain of any length. Inner values wait in this list until the outer one is released, so that the stack
// doesn't grow with the chain.
namespace {
struct Releases {
    bool areUnderWay = false;
    UDClassInstRecord* waiting = nullptr;
};
}  // namespace
static thread_local constinit Releases gReleases;

int32_t UDClassInstPtr::Deflate(bool mayUnload)
{
    if (!instance)
        return 0;
    Releases& releases = gReleases;
    // A shared default has no data to free and so can't lead deeper; it is released at once, even
    // in a nested call.
    if (releases.areUnderWay && !IsDefaultDefault()) {
        instance->mayUnload = mayUnload;
        instance->next = std::exchange(releases.waiting, instance);
        instance = nullptr;
        return 0;
    }
    const bool isOuter = !std::exchange(releases.areUnderWay, true);
    const int32_t size = Release(mayUnload);
    // For a chain of three, the release of the first puts the second on the list, and the second's
    // release adds the third, so the calls don't nest deeper than for one value. The size returned
    // is that of the first only, as a queued value reports 0.
    while (isOuter && releases.waiting) {
        UDClassInstPtr next{releases.waiting};
        releases.waiting = next.instance->next;
        (void)next.Release(next.instance->mayUnload);
    }
    if (isOuter)
        releases.areUnderWay = false;
    return size;
}
