#include "variables/network/PubSubLibrary.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "text/strings/StringUtils.h"

namespace fq::variable {

static constexpr ModuleEntryName kNames[] = {  // ORDER PubSubEntries
    {"fq_tagger_jq_ListChildren", kOptionalEntry},
    {"fq_tagger_jq_fpb_Initialize"},
    {"fq_tagger_jq_fpb_Finalize"},
    {"fq_tagger_jq_fpb_Connect"},
    {"fq_tagger_jq_fpb_Write"},
    {"fq_tagger_jq_fpb_Disconnect"},
    {"fq_tagger_jq_Connect3"},
    {"fq_tagger_jq_Disconnect2"},
    {"fq_tagger_jq_Read3"},
    {"fq_tagger_jq_Write2"},
    {"fq_tagger_jq_ChangeConnectionReadWriteMode"},
    {"fq_tagger_jq_GetBufferStats"},
    {"fq_tagger_jq_IsConnectionSuccessful"},
    {"fq_tagger_jq_CurrentlyConnected"},
    {"fq_tagger_jq_GetCurrentErrorStatus"},
    {"fq_tagger_jq_ChangeConnectionTimestampMode"},
    {"fq_tagger_jq_SerializedVarDataToJqVariant", kOptionalEntry},
    {"netvar_subscribe3", kOptionalEntry},
    {"netvar_unsubscribe", kOptionalEntry},
    {"fq_tagger_jq_GetQuality"},
};
static constinit ModuleEntries<PubSubEntries> gPubSubLibrary("fqtagjq", kNames);

const PubSubEntries* GetPubSubLibrary() { return gPubSubLibrary.Get(); }
const PubSubEntries* GetPubSubLibraryIfLoaded() { return gPubSubLibrary.GetIfLoaded(); }

void UnloadPubSubLibrary() { gPubSubLibrary.Unload(); }

// The names are handles of their own.
static std::vector<PubSubChild> TakeItems(const PubSubItems* items)
{
    std::vector<PubSubChild> children;
    for (int32_t i = 0; i < items->count; i++) {
        const AutoDSHandle<LStrHandle> name(items->items[i].name);
        children.push_back({items->items[i].kind, StdStringFromLStr(name)});
    }
    return children;
}

std::vector<PubSubChild> ListPubSubChildren(const std::string& address, JQStatus& status)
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
    const int32_t code = CallModule([&] { return module->listChildren(address.c_str(), items, &error); }, int32_t(kFailureErr));
    const AutoDSHandle<LStrHandle> source(error.source);
    std::vector<PubSubChild> children = TakeItems(*items.Get());
    status.merge(error.code, error.status);
    status.merge(code, true);
    return status.failed() ? std::vector<PubSubChild>() : children;
}

}  // namespace fq::variable
