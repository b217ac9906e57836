// Methods that read facts from the files of units, without loading the units.
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "core/memory/AutoDeletor.h"
#include "core/VersionText.h"
#include "headless/Unattended.h"
#include "libraries/project/ProjectDocument.h"
#include "linker/graph/LinkIdentity.h"
#include "loading/containers/PackedLibraryFile.h"
#include "loading/KQFileFacts.h"
#include "loading/KQFiles.h"
#include "loading/LoadSources.h"
#include "loading/ResFileLocator.h"
#include "server/methods/AppMethodTable.h"
#include "server/properties/KQPropertyTable.h"
#include "server/ServerTexts.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/TagDataTable.h"
#include "types/core/variants/DataVersion.h"

constexpr QuadChar kKQFile = MakeQuadChar("KQ* ");

// -- What kind of file it is

template <QuadChar kType> static MgErr IsFileOfType(const AppMethodCall& call)
{
    if (!call.Has(1))
        return kArgErr;
    const PathRef path = call.PathValue(1);
    LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, &call.context);
    const Temporarily unattended(&gUnattended, 1);
    call.GiveFlag(2, path.IsValid() && !LookForResFile(&identity, kType, LoadStateFlags()) && !GetKQFileType(identity, kType, nullptr));
    return kNoErr;
}

template <int32_t kNumber, int32_t kText> static MgErr Version(const AppMethodCall& call)
{
    if (!call.Has(1) || !call.Has(kNumber))
        return kArgErr;
    const Temporarily unattended(&gUnattended, 1);
    uint32_t version = 0;
    std::string text;
    OrThrow(GetKQVersionOfFile(call.PathValue(1), &version, &text));
    call.Give(kNumber, version);
    call.GiveText(kText, text);
    return kNoErr;
}

// Also works for projects of a newer version than this engine can read.
static MgErr VersionOfProject(const AppMethodCall& call)
{
    if (!call.Has(1))
        return kArgErr;
    const PathRef path = call.PathValue(1);
    CountedPtr<IjqProjectData> project;
    const MgErr err = OpenProjectDataFromPath(project.Out(), &path, false);
    uint32_t version = 0;
    if (err && (err != kNewerVersionErr || !project))
        return err;
    if (project->GetVersion(&version))
        return kFailureErr;
    call.GiveText(0, VersionToString(version, kVersionText));
    call.Give(2, version);
    return kNoErr;
}

// -- What a unit is. Clients get this only for units that they may open

// Checks the unit by its path and by its full name, as opening does.
static bool MayOpen(const AppMethodCall& call, const PathRef& path)
{
    const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&path, &call.context);
    if (!call.caller.MayOpen(identity))
        return false;
    AutoDSHandle<LStrHandle> text;
    QualifiedName name;
    if (GetKQQualifiedNameFromFile(&path, text.Slot()) || name.FromString(StdStringFromLStr(text)))
        return true;  // the file has no unit
    return call.caller.MayOpen(LinkIdentity::LinkIdentityRenamed(identity, name));
}

template <MgErr (*kTells)(const AppMethodCall&)> static MgErr IfOpen(const AppMethodCall& call)
{
    return call.caller.isLocal || !call.Has(1) || MayOpen(call, call.PathValue(1)) ? kTells(call) : kForbiddenErr;
}

// -- The unit's texts

static KQDescription DescriptionOf(const AppMethodCall& call)
{
    const Temporarily unattended(&gUnattended, 1);
    KQDescription description;
    OrThrow(GetKQDescriptionFromFile(call.PathValue(1), &description));
    return description;
}

template <std::string KQDescription::*kWhich> static MgErr GiveDescription(const AppMethodCall& call)
{
    const int32_t out = call.Has(2) ? 2 : 0;
    if (!call.Has(1))
        return kArgErr;
    if (call.Has(out))
        call.GiveText(out, DescriptionOf(call).*kWhich);
    return kNoErr;
}

static MgErr Help(const AppMethodCall& call)
{
    if (!call.Has(2) && !call.Has(3))
        return kNoErr;
    const KQDescription description = DescriptionOf(call);
    if (call.Has(2))
        call.Cell(2).PutPath(&description.helpPath);
    call.GiveText(3, description.helpTag);
    return kNoErr;
}

// -- The unit's type and identity

static void RefuseNewer(const AppMethodCall& call)
{
    uint32_t version = 0;
    std::string text;
    OrThrow(GetKQVersionOfFile(call.PathValue(1), &version, &text));
    if (version <= gJQAPIVersion)
        return;
    if (!call.errorText[0]) {
        const PathRef path = call.PathValue(1);
        const std::string own = VersionToString(gJQAPIVersion, kVersionMajorMinor), theirs = VersionToString(version, kVersionMajorMinor);
        PutServerText(call.errorText, kNewerVersionText, {path.Name(), own, theirs});
    }
    throw JQExcept(kNewerVersionErr, nullptr, _fileName_, __LINE__);
}

template <bool kOldForm> static MgErr PaneSignature(const AppMethodCall& call)
{
    if (!call.Has(1))
        return kArgErr;
    const int32_t out = call.Has(2) ? 2 : 0;
    if (!call.Has(out))
        return kNoErr;
    const Temporarily unattended(&gUnattended, 1);
    RefuseNewer(call);
    TDR pane;
    OrThrow(GetConnectorPaneTypeOfFile(&pane, gEditorJQContext, call.PathValue(1), kKQFile));
    return pane ? ComputeTDCRC(pane, &call.Cell(out).As<uint32_t>(), kOldForm) : kArgErr;
}

static MgErr Interface(const AppMethodCall& call)
{
    const int32_t out = call.Has(2) ? 2 : 0;
    const Temporarily unattended(&gUnattended, 1);
    TDR pane;
    if (!call.Has(1) || GetConnectorPaneTypeOfFile(&pane, gEditorJQContext, call.PathValue(1), kKQFile) || !pane)
        return kArgErr;
    if (call.Has(out))
        call.Cell(out).PutVariant(pane, nullptr);
    return kNoErr;
}

template <bool kFirst> static MgErr Signature(const AppMethodCall& call)
{
    if (!call.Has(1))
        return kArgErr;
    JQGuidType first, second;
    OrThrow(GetKQSignaturesFromFile(call.PathValue(1), &first, &second, call.Flag(2)));
    call.GiveText(0, std::string_view(reinterpret_cast<const char*>(kFirst ? &first : &second), sizeof first));
    return kNoErr;
}

static MgErr Revision(const AppMethodCall& call)
{
    const int32_t out = call.Has(2) ? 2 : 0;
    int32_t revision = 0;
    if (!call.Has(1))
        return kArgErr;
    const MgErr err = GetKQRevisionFromFile(call.PathValue(1), &revision);
    if (!err)
        call.Give(out, revision);
    return err;
}

static MgErr WholeName(const AppMethodCall& call)
{
    const int32_t out = call.Has(2) ? 2 : 0;
    if (!call.Has(1))
        return kArgErr;
    const PathRef path = call.PathValue(1);
    return call.Has(out) ? GetKQQualifiedNameFromFile(&path, &call.Cell(out).As<LStrHandle>()) : kNoErr;
}

// -- Named values of the unit

static MgErr FetchTag(const AppMethodCall& call)
{
    TagDataTable tags;
    OrThrow(ReadTaggedDataOfFile(call.PathValue(1), &call.context, &tags));
    int32_t found = 0;
    const MgErr err = tags.Get(call.Text(2), &found, nullptr, call.VariantPlace(3));
    call.GiveFlag(0, found);
    return err;
}

static MgErr ListTags(const AppMethodCall& call)
{
    TagDataTable tags;
    OrThrow(ReadTaggedDataOfFile(call.PathValue(1), &call.context, &tags));
    if (call.Has(2))
        call.Cell(2).PutTexts(tags.GetNames());
    call.GiveFlag(0, tags.Count() > 0);
    return kNoErr;
}

static MgErr ExportedFiles(const AppMethodCall& call)
{
    if (!call.Has(1) || !call.Has(2) || !call.Has(3))
        return kMissingValueErr;
    return JQLibpGetExportedFileList(call.PathValue(1), &call.Cell(2).As<LStrArrayHandle>(), &call.Cell(3).As<PathArrayHandle>());
}

std::span<const AppMethod> AppFileMethods()
{
    static constexpr AppMethod kTable[] = {
        {2041, "Saved version", Takes<GetStringTD, GetPathTD, Out<GetuL>>, Version<2, 0>},
        {2053, "Title", Takes<GetStringTD, GetPathTD, Out<GetStringTD>>, IfOpen<GiveDescription<&KQDescription::title>>},
        {2054, "Description", Takes<GetStringTD, GetPathTD, Out<GetStringTD>>, IfOpen<GiveDescription<&KQDescription::text>>},
        {2056, "Is a unit", Takes<GNullTD, GetPathTD, Out<GetBoolTD>>, IsFileOfType<kKQFile>},
        {2107, "Old signature of the pane", Takes<GetuL, GetPathTD, Out<GetuL>>, IfOpen<PaneSignature<true>>},
        {2138, "Is an ordinary unit", Takes<GNullTD, GetPathTD, Out<GetBoolTD>>, IsFileOfType<MakeQuadChar("JQIN")>},
        {2143, "Signature of the pane", Takes<GetuL, GetPathTD, Out<GetuL>>, IfOpen<PaneSignature<false>>},
        {2158, "Version of a project", Takes<GetStringTD, GetPathTD, Out<GetuL>>, VersionOfProject},
        {2180, "Fetch a tag", Takes<GetBoolTD, GetPathTD, GetStringTD, Out<GetJqVariantTD>>, IfOpen<FetchTag>},
        {2182, "Revision", Takes<GetuL, GetPathTD, Out<GetuL>>, Revision},
        {2183, "Second signature", Takes<GetStringTD, GetPathTD, GetBoolTD>, Signature<false>},
        {2184, "Signature", Takes<GetStringTD, GetPathTD, GetBoolTD>, Signature<true>},
        {2198, "List the tags", Takes<GetBoolTD, GetPathTD, Out<GetStr1DTD>>, IfOpen<ListTags>},
        {2330, "Type of the pane", Takes<GetJqVariantTD, GetPathTD, Out<GetJqVariantTD>>, IfOpen<Interface>},
        {2375, "Version of the file", Takes<GetStringTD, GetPathTD, Out<GetuL>>, Version<2, 0>},
        {2376, "Name with its libraries", Takes<GetStringTD, GetPathTD, Out<GetStringTD>>, WholeName},
        {2384, "Help", Takes<GNullTD, GetPathTD, Out<GetPathTD>, Out<GetStringTD>>, IfOpen<Help>},
        {2388, "Version of a project", Takes<GetStringTD, GetPathTD, Out<GetuL>>, VersionOfProject},
        {2396, "Exports of a packed library", Takes<GNullTD, GetPathTD, Out<GetStr1DTD>, Out<GetPath1DTD>>, ExportedFiles},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &AppMethod::number));
    return kTable;
}
