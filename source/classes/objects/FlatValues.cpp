/*
 * Carries a value from one class to another by writing it to a string in its stored form and
 * reading that string as the target class. Placeholders skip half of the way: as the source they
 * already hold the string, and as the target they just adopt it.
 */
#include "classes/objects/FlatValues.h"
#include "classes/objects/OMUDClass.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "data/space/FlatBuffer.h"
#include "data/space/FlatString.h"

static MgErr FlattenValue(const UDClassInstPtr& value, LStrHandle* text)
{
    if (value.GetClass()->IsPlaceholder())
        return DSCopyHandle(text, *static_cast<LStrHandle*>(value.GetData()));
    // Version and byte order must be the same as in the call that reads the string back.
    return FlattenInLStrCore(text, value.GetClass()->GetInstanceType(), &value, kFlatDataVersion, 0, GetNonSwappingEndianizer());
}

MgErr CopyThroughFlatData(const UDClassInstPtr& from, UDClassInstPtr* to, OMUDClass* cls, MgErr errorIfMisfit)
{
    AutoDSHandle<LStrHandle> text;
    if (const MgErr err = FlattenValue(from, text.Slot()))
        return err;
    if (cls->IsPlaceholder()) {
        to->PointToDefaultDefault(cls);
        return to->AdoptFlatData(reinterpret_cast<UHandle*>(text.Slot()));
    }
    if (!text)  // the value of a placeholder, which was never stored
        return to->PointToDefaultDefault(cls), to->SeparateFromDefaultDefault();
    MgErr err = kNoErr;
    const uint32_t length = (*text.Get())->cnt;
    const uint32_t read = UnflattenDataFromBuffer((*text.Get())->str, length, cls->GetInstanceType(), to, cls->GetIdentity().GetContext(), &err, kFlatDataVersion,
                                                  GetNonSwappingEndianizer(), 0);
    // If 12 bytes were stored and the class read only 8, the layouts differ, although no step
    // failed.
    if (!err && read != length) {
        DBG_REPORT(kDWarn, "Data size mismatch in UDClassInstPtr::CopyCORE !");
        return errorIfMisfit;
    }
    return err;
}
