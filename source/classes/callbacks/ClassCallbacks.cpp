/*
 * Gives compiled code plain functions for copying, comparing and resetting class values, and for
 * dispatching calls on them. A dispatched call takes two steps: UDClassInstGetDispatchIndex turns
 * the method's file name into an index, and UDClassInstGetDispatchReservedDSH uses that index to
 * fetch the implementation from the table of the value's present class. If that class is only a
 * placeholder, StopCaller posts an error to the caller's top-level data space.
 */
#include "classes/callbacks/ClassCallbacks.h"
#include "classes/objects/OMUDClass.h"
#include "classes/objects/ReplaceData.h"
#include "components/IEditor.h"
#include "core/DebugStream.h"
#include "exec/calls/CallChain.h"
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/DataSpace.h"
#include "files/resources/ResourceManager.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <cstring>

// -- Values

MgErr UDClassInstCopy(const UDClassInstPtr* from, UDClassInstPtr* to) { return UDClassInstPtr::Copy(*from, to, nullptr); }
MgErr UDClassInstSeparateFromDefaultDefault(UDClassInstPtr* value) { return value->SeparateFromDefaultDefault(); }

MgErr DataContainingUDClassInstSeparateFromDefaultDefault(const DSTM* typeMap, int32_t tmi, void* data)
{
    return SeparateClassValues(typeMap->GetTME(tmi).GetTD(), data);
}

MgErr UDClassInstCompareDowncast(const UDClassInstPtr* value, const UDClassInstPtr* target)
{
    const OMUDClass* const cls = value->GetClass();
    // A value without a class fails the test, whatever the target is.
    return cls && !cls->CheckIsSameOrDescendant(target->GetClass()) ? kNoErr : kNotOfTargetClassErr;
}

MgErr UDClassInstDeflate(const DSTM* typeMap, int32_t tmi, UDClassInstPtr* value)
{
    return value->ReinitToDefaultDefault(typeMap->GetTME(tmi).GetTD());
}

MgErr UDClassInstResetForZeroIteration(const UDClassInstPtr* pattern, UDClassInstPtr* value) { return value->ResetForZeroIteration(*pattern); }
bool UDClassInstNotEqualTest(const UDClassInstPtr* a, const UDClassInstPtr* b) { return UDClassInstPtr::NotEqual(*a, *b); }
int32_t UDClassInstCompare(const UDClassInstPtr* a, const UDClassInstPtr* b) { return UDClassInstPtr::CompareData(*a, *b); }

void GetOfstOfOneLvlDataOfstForOMUDClass(OrNull<int32_t*> offset)
{
    if (offset)
        *offset = OMUDClass::OffsetOfOneLvlDataOfst();
}

// -- Calls that are dispatched

int32_t UDClassInstGetDispatchIndex(const UDClassInstPtr* value, ConstPStr fileName, int32_t* index)
{
    if (!index) {
        DBG_REPORT(kDWarn, "Cannot pass NULL to UDClassInstGetDispatchIndex");
        return DispatchTable::kNoIndex;
    }
    *index = DispatchTable::kNoIndex;  // also the result if there is no memory
    OMUDClass* const cls = value->GetClass();
    // The index is both stored and returned. A value without a class gives kNoIndex.
    return *index = cls ? cls->GetDispatchIndex(StdStringFromPStr(fileName)) : DispatchTable::kNoIndex;
}

namespace {

// Adds the name of the missing class to the text of the error. Keeps a copy of the name, since the class may be deleted before the text is
// read.
class UDClassNotInMemory_PanicStop_ModifyString final : public IKQErrorNotifyModifyString {
public:
    explicit UDClassNotInMemory_PanicStop_ModifyString(const OMUDClass& cls)
    {
        constexpr int32_t kTexts = 315, kNotInMemory = 1;
        uint8_t format[256] = {}, text[256] = {};
        // If the text can't be read from the resources, m_text is just a space and the error is
        // still posted.
        if (!RGetIndString(gRsrcFiles[0], format, kTexts, kNotInMemory))
            PPrintfp(text, format, cls.GetIdentity().GetDelimitedNamePStr());
        m_text = " " + StdStringFromPStr(text);
    }
    void ModifyString(std::string* textInOut) override { *textInOut += m_text; }
    void ModifyString(PStr textInOut) override
    {
        // The first byte of a PStr is its length, so the text can't exceed 255 characters and the
        // addition is cut to fit. With 250 characters present, at most 5 are added.
        const size_t added = std::min(m_text.size(), size_t(255 - textInOut[0]));
        std::memcpy(textInOut + 1 + textInOut[0], m_text.data(), added);
        textInOut[0] += added;
    }
    // Objects of this class must come from new, because they delete themselves.
    void Delete() override { delete this; }

private:
    std::string m_text;
};

}  // namespace

static void StopCaller(const OMUDClass& cls, int32_t node, OrNull<DSHeader*> caller)
{
    // The stop goes to the top-level data space above the caller, while the error names the
    // caller's own unit. Without a caller or a top-level data space, nothing is posted.
    if (const DataSpace* const top = caller ? FindTopLevelDataSpace(caller->owner, false, nullptr) : nullptr)
        (void)PostErrorStop(top->Header(), node, kClassNotInMemoryErr, caller->unit, new UDClassNotInMemory_PanicStop_ModifyString(cls));
}

MgErr UDClassInstGetDispatchReservedDSH(const UDClassInstPtr* value, DispatchPlace index, DSHeader** implementation, int32_t node,
                                        OrNull<DSHeader*> caller)
{
    if (!implementation) {
        DBG_REPORT(kDWarn, "Cannot pass NULL to UDClassInstGetDispatchDSH");
        return kFailureErr;
    }
    *implementation = nullptr;
    OMUDClass* const cls = value->GetClass();
    if (!cls)
        return kNoImplementationErr;
    // A placeholder is turned away before its dispatch table is consulted. The error code is the
    // same whether or not StopCaller found something to stop.
    if (cls->IsPlaceholder()) {
        StopCaller(*cls, node, caller);
        return kClassNotInMemoryErr;
    }
    const DispatchTable& table = cls->GetDispatchTable();
    *implementation = table.GetDispatchReservedDSH(index);
    if (*implementation)
        return kNoErr;
    // Tells two failures apart: the table has a unit at this index but no reserved data space for
    // it, or it has no unit there at all.
    return table.GetDispatchEntryUnit(index) ? kImplementationNotReservedErr : kNoImplementationErr;
}
