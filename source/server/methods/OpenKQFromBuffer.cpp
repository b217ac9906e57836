#include "server/methods/OpenKQFromBuffer.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "context/IPaths.h"
#include "core/JQExcept.h"
#include "files/paths/PathFunctions.h"
#include "loading/LoadInstrument.h"
#include "loading/LoadSources.h"
#include "server/refs/Opening.h"
#include "units/NewUnits.h"

PathRef FolderForUnits()
{
    constexpr int32_t kUnitFolder = 25;
    PathRef folder(PathRef::kAbsolute);
    Path out = &folder;
    if (!CfgGetDefault(kCfgPath, "RTTarget.KQPath", out) && FIsAbsPath(out))
        return folder;
    if (!CfgGetDefault(kCfgPath, CfgToken(kApplicationPathSetting), out) && FIsAbsPath(out))
        OrThrow(FDirName(out, out));
    else
        OrThrow(Component<IPaths>::Get().FGetSpecialDir(kUnitFolder, out));
    return folder;
}

static PathRef PathOrNewOne(OrNull<ConstPath> path, JQContext* context)
{
    if (path && FIsAbsPath(path))
        return *path;
    PathRef made = FolderForUnits();
    made.Append(NewUntitledName(kStandardKQ, context, nullptr));
    return made;
}

static MgErr Load(const LinkIdentity& identity, LStrHandle buffer, LoadStateFlags flags, Gexon** unit)
{
    ScopedLoadState load(identity, flags, true, 1, gLoadState);
    int32_t file = 0;
    LoadInstrumentSource* source = nullptr;
    if (const MgErr err = OpenMemResFileFromBuffer(*buffer, uint32_t(sizeof(int32_t)) + uint32_t(LHStrLen(buffer)), &file))
        return err;
    if (const MgErr err = OpenKQFileSource(&source, identity, file, true)) {
        RCloseFile(file);
        return err;
    }
    MgErr err = kNoErr;
    *unit = LoadInstrument(&err, identity, &source, load.Get());
    return err;
}

MgErr OpenKQFromBuffer(JQContext* context, LStrHandle fileImage, OrNull<ConstPath> path, int32_t options, Gexon** unit)
{
    *unit = nullptr;
    if (!fileImage || !LHStrLen(fileImage))
        return kArgErr;
    return CodeOf([&] {
        const PathRef place = PathOrNewOne(path, context);
        const LinkIdentity identity = LinkIdentity::LinkIdentityFromPath(&place, context);
        return FindKQByIdentity(identity) ? kNameTakenErr : Load(identity, fileImage, LoadStateFlagsFromMask(options), unit);
    });
}
