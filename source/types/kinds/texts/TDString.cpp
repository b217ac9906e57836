/*
 * Adds to the shared string behaviour the conversions that only plain strings have. A view
 * destination gets a pointer into the text, a refnum destination is looked up by name through a
 * hook, and the rest goes to TDStringBaseImp.
 */
#include "types/kinds/texts/TDString.h"
#include "core/DebugStream.h"
#include "types/core/descriptors/StaticTD.h"
#include "types/core/TDHooks.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/texts/TDSubString.h"

const TDR& GetStringTD()
{
    static constinit StaticTDHolder typeContainer;
    return StaticTD(typeContainer, [] { return TDRString(nullptr); });
}

void TDStringImp::Accept(ITDVisitor* visitor) { TDAcceptAs<TDRString, TDWString>(this, visitor); }
uint32_t TDStringImp::CmpTD(const TDImp* other, CmpFlags flags, uint32_t) const { return CmpTextTD(other, flags); }

// The view points into the handle's block, so it's valid only until the text is resized or
// disposed.
static SString ViewOf(OrNull<LStrHandle> text) { return text ? SString{(*text)->str, (*text)->cnt, 1} : SString{nullptr, 0, 1}; }

static MgErr FindRefnum(OrNull<LStrHandle> name, void* refnum, const TDImp* type)
{
    // A null string names nothing, so the refnum stays unchanged without an error. An empty string
    // with a handle still reaches the callback.
    if (!name)
        return kNoErr;
    if (gFindRefObjTDRProc)
        return gFindRefObjTDRProc(*name, refnum, TDR(type));
    DBG_REPORT(kDAbort, "No callback to find ref obj");
    return kNotSupportedErr;
}

MgErr TDStringImp::CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const
{
    const LStrHandle text = source ? *static_cast<const LStrHandle*>(source) : nullptr;
    if (destinationTD->IsSubStringOnly()) {
        const SString view = ViewOf(text);
        return static_cast<const TDSubStringImp*>(destinationTD)->StoreView(view, destination);
    }
    if (destinationTD->IsRefnum())
        return FindRefnum(text, destination, destinationTD);
    return TDStringBaseImp::CopyDataConvertCore(destinationTD, source, destination, flags);
}
