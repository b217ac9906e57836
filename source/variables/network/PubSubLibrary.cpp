#include "variables/network/PubSubLibrary.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "text/strings/StringUtils.h"

namespace fq::variable {

static constexpr ModuleEntry kEntries[] = {
    {offsetof(PubSubEntries, listChildren), "fq_tagger_jq_ListChildren", kOptionalEntry},
    {offsetof(PubSubEntries, unused[0]), "fq_tagger_jq_fpb_Initialize"},
    {offsetof(PubSubEntries, unused[1]), "fq_tagger_jq_fpb_Finalize"},
    {offsetof(PubSubEntries, unused[2]), "fq_tagger_jq_fpb_Connect"},
    {offsetof(PubSubEntries, unused[3]), "fq_tagger_jq_fpb_Write"},
    {offsetof(PubSubEntries, unused[4]), "fq_tagger_jq_fpb_Disconnect"},
    {offsetof(PubSubEntries, connect), "fq_tagger_jq_Connect3"},
    {offsetof(PubSubEntries, disconnect), "fq_tagger_jq_Disconnect2"},
    {offsetof(PubSubEntries, read), "fq_tagger_jq_Read3"},
    {offsetof(PubSubEntries, write), "fq_tagger_jq_Write2"},
    {offsetof(PubSubEntries, changeReadWriteMode), "fq_tagger_jq_ChangeConnectionReadWriteMode"},
    {offsetof(PubSubEntries, getBufferStats), "fq_tagger_jq_GetBufferStats"},
    {offsetof(PubSubEntries, isConnectionSuccessful), "fq_tagger_jq_IsConnectionSuccessful"},
    {offsetof(PubSubEntries, currentlyConnected), "fq_tagger_jq_CurrentlyConnected"},
    {offsetof(PubSubEntries, getCurrentErrorStatus), "fq_tagger_jq_GetCurrentErrorStatus"},
    {offsetof(PubSubEntries, changeTimestampMode), "fq_tagger_jq_ChangeConnectionTimestampMode"},
    {offsetof(PubSubEntries, serializedDataToVariant), "fq_tagger_jq_SerializedVarDataToJqVariant", kOptionalEntry},
    {offsetof(PubSubEntries, subscribe), "netvar_subscribe3", kOptionalEntry},
    {offsetof(PubSubEntries, unsubscribe), "netvar_unsubscribe", kOptionalEntry},
    {offsetof(PubSubEntries, getQuality), "fq_tagger_jq_GetQuality"},
};
static constinit ModuleEntries<PubSubEntries> gPubSubLibrary("fqtagjq", kEntries);

const PubSubEntries* GetPubSubLibrary() { return gPubSubLibrary.Get(); }
const PubSubEntries* GetPubSubLibraryIfLoaded() { return gPubSubLibrary.GetIfLoaded(); }

void UnloadPubSubLibrary() { gPubSubLibrary.Unload(); }

// Takes over the items' names: each is a handle that the caller of the module has to dispose of.
static std::vector<PubSubChild> TakeItems(const PubSubItems* items)
{
    std::vector<PubSubChild> children;
    for (int32_t i = 0; i < items->count; i++) {
        const AutoDSHandle<LStrHandle> name(items->items[i].name);
        children.push_back({items->items[i].kind, StdStringFromLStr(name)});
    }
    return children;
}

std::vector<PubSubChild> ListPubSubChildren(const std::string& kavloAddress, JQStatus& status)
{
    if (status.failed())
        return {};
    const PubSubEntries* const module = GetPubSubLibrary();
    if (!module || !module->listChildren) {
        status.raise(kNoPubSubLibraryErr);
        return {};
    }
    const AutoDSHandle<PubSubItems**> items(OrThrow(NewHandleOf<PubSubItems>()));
    ErrorIOClust error{};
    constexpr int32_t kHasThrown = INT32_MIN;
    const int32_t code = CallModule([&] { return module->listChildren(kavloAddress.c_str(), items, &error); }, kHasThrown);
    const AutoDSHandle<LStrHandle> source(error.source);
    std::vector<PubSubChild> children = TakeItems(*items.Get());
    if (error.status)  // a warning doesn't matter: the items are there
        status.raise(error.code);
    if (code < 0)
        status.raise(code == kHasThrown ? int32_t(kFailureErr) : code);
    return status.failed() ? std::vector<PubSubChild>() : children;
}

}  // namespace fq::variable
