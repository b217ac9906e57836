/*
 * Restores a unit's references to symbols of conditional compilation, with the values that were
 * saved for them. CCSymbolLinkRefSaveInfo reads the record and FindOrCreateItemValueRef finds or
 * makes the reference. LoadItem makes the symbol's object in memory from the identity, without
 * looking for a file.
 */
#include "links/items/SymbolLinks.h"
#include "core/memory/AutoDeletor.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JQDataReader.h"
#include "types/kinds/texts/TDString.h"
#include "units/graph/DSLinkObj.h"

MgErr KQToCCSymbolLinkRef::LoadItem(LoadState*) { return LinkObj::CompleteCreation(new CCSymbolLinkObj(Identity(), ""), nullptr); }

namespace {
struct CCSymbolLinkRefSaveInfo final : ItemValueSaveInfo<std::string> {
    using ItemValueSaveInfo::ItemValueSaveInfo;
    MgErr UnFlatten(JQDataReader* reader, const LinkIdentity& refer) override
    {
        // Calls BasicLinkSaveInfo and not the direct base, because the linkage name, the value and
        // the flag are read here, in the order in which they were saved.
        if (const MgErr err = BasicLinkSaveInfo::UnFlatten(reader, refer))
            return err;
        linkageName = ReadSavedText(reader);
        AutoDSHandle<LStrHandle> text;
        reader->ReadData(GetStringTD(), text.Slot(), 1);
        // The value gets its own copy of the text, as the handle lasts no longer than this
        // function.
        info.value = StdStringFromLStr(text);
        info.defined = reader->ReadBool() == 1;
        return reader->GetError();
    }
};
}  // namespace

static MgErr KQToCCSymbolLinkRefUnFlatten(JQDataReader* reader, LinkObj* refer, LoadState* load)
{
    if (refer->InheritsFrom(kDSLinkObjType))
        return kCorruptErr;  // references of data spaces must write into them, which this kind doesn't do
    CCSymbolLinkRefSaveInfo saved(KQToCCSymbolLinkRef::kType);
    const MgErr err = saved.UnFlatten(reader, refer->Identity());
    if (err || IsLenientUnit(refer))
        return err;
    // Symbols lie in no file.
    const LinkIdentity symbol = LinkIdentity::LinkIdentityOrEmptyPath(saved.name, refer->Identity().GetContext(), nullptr);
    return FindOrCreateItemValueRef<KQToCCSymbolLinkRef>(refer, symbol, saved, load);
}

std::span<const LinkRefKind> SymbolLinkRefKinds()
{
    static constexpr LinkRefKind kKinds[] = {{KQToCCSymbolLinkRef::kType, KQToCCSymbolLinkRefUnFlatten}};
    return kKinds;
}
