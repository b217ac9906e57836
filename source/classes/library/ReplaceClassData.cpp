/*
 * Converts the values held by a context, then those in its units, and finally tells the refers of
 * the class's library. The replacement must be set on the old class before the call. Errors don't
 * stop the walk over the units; the first one is kept and returned. A single record and the cached
 * history of another class have entry points of their own.
 */
#include "classes/library/ReplaceClassData.h"
#include "classes/data/ClassMutation.h"
#include "classes/library/UDClassLibrary.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/OMUDClassMgr.h"
#include "classes/objects/ReplaceData.h"
#include "components/Alert.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "files/resources/ResourceManager.h"
#include "headless/Unattended.h"
#include "loading/LoadProgress.h"
#include "text/strings/PString.h"
#include "types/kinds/containers/TDContainer.h"
#include "units/Gexon.h"

template <class Visit> static void ForEachUnitOf(const JQContext* context, Visit visit)
{
    for (TestSetIterator unit(context); unit; ++unit)
        visit(*unit);
    // This list isn't limited to one context, so its units are filtered here.
    for (Gexon* const unit : gKQsNotInTestSet) {
        if (!unit)
            DBG_REPORT(kDWarn, "NULL KQ on UDClass replacement list!");
        else if (unit->GetContext() == context)
            visit(unit);
    }
}

MgErr ReplaceClassDataEverywhere(OMUDClass* replacedClass)
{
    if (!replacedClass->GetReplacement()) {
        DBG_REPORT(kDWarnInternal, "Why did we call this if we don't need to replace anything?");
        return kNoErr;
    }
    JQContext* const context = replacedClass->GetIdentity().GetContext();
    MgErr first = ReplaceClassDataInContext(replacedClass);
    const auto note = [&first](MgErr err) { first = first ? first : err; };
    // Visits units that aren't in use first. Mostly these have all the values, and then no running program has to wait.
    for (const bool inUse : {false, true})
        ForEachUnitOf(context, [&](Gexon* unit) {
            // The count is read again for each unit. Once the last value of the old class is gone,
            // the remaining units are skipped, and so is the pass over units in use.
            if (replacedClass->InflationCount() > 0 && IsInUse(unit->m_execution.GetKQExecState()) == inUse)
                note(ReplaceClassValuesInKQ(unit, replacedClass, &OMUDClassMgr::MMgr->LeftOut()));
        });
    if (UDClassLibrary* const library = replacedClass->GetLibrary())
        note(library->TellRefersIChanged());
    return first;
}

MgErr ReplaceClassDataInRecord(const TDR& type, OrNull<void*> data, OMUDClass* replacedClass)
{
    // A cluster without elements returns here before the data pointer is touched, which is why it
    // may be null then.
    const bool hasElements = type.IsClust() && TDRCluster(type).GetNumElts();
    return hasElements ? ReplaceDataVisitorFunction(type, static_cast<uint8_t*>(data), replacedClass) : kNoErr;
}

static void AlertClassMutationFailure(const LinkIdentity& identity)
{
    constexpr int32_t kCannotFollow = 14104, kApplicationFile = 0;
    // Only the alert is skipped in an unattended run. The caller clears the cache all the same.
    if (IsUnattended())
        return;
    uint8_t format[256] = {}, text[256];
    (void)RGetStringToPStr(gRsrcFiles[kApplicationFile], kCannotFollow, format);  // the text is empty after an error
    PPrintfp(text, format, identity.GetDelimitedNamePStr());
    AlertUser(text);
}

void ApplyClassMutationHistory(OMUDClass* cls, OMUDClass* replaced)
{
    // A true result from the cache means that the conversion failed.
    if (!cls->HistoryCache().Get() || !cls->HistoryCache().ReplaceClassData(replaced))
        return;
    AlertClassMutationFailure(cls->GetIdentity());
    cls->HistoryCache().Clear();
}
