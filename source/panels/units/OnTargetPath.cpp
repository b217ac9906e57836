/*
 * Builds a unit's path from the first usable base folder and the parts of its name, and changes
 * the identity only after the whole name has passed the check.
 */
#include "panels/units/OnTargetPath.h"
#include "config/CfgTokens.h"
#include "config/ConfigManager.h"
#include "context/IPaths.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkIdentity.h"

static MgErr BaseFolder(PathRef* folder)
{
    *folder = PathRef(PathRef::kAbsolute);
    if (!CfgGetDefault(kCfgPath, "RTTarget.KQPath", folder) && FIsAbsPath(folder))
        return kNoErr;
    // Only whether this setting can be read matters, not its value. If it can, the folder that
    // holds the application is used below.
    if (PathRef application(PathRef::kAbsolute); CfgGetDefault(kCfgPath, CfgToken(kApplicationPathSetting), &application))
        return Component<IPaths>::Get().FGetSpecialDir(25, folder);
    Path out = folder;
    const MgErr err = FAppPath(&out);
    return err ? err : FDirName(folder, folder);
}

MgErr SetOnTargetPath(LinkIdentity* identityInOut)
{
    PathRef path;
    if (const MgErr err = BaseFolder(&path))
        return err;
    const QualifiedName& name = identityInOut->GetName();
    for (uint32_t i = 0; i < uint32_t(name.GetNumParts()); i++) {
        const std::string& part = name.GetPart(int32_t(i));
        // Each part has to add exactly one level: ".." would climb out of the folder, and a slash
        // would add further levels.
        if (part.empty() || part == "." || part == ".." || part.find('/') != std::string::npos)
            return kArgErr;
        path.Append(part);
    }
    return identityInOut->SetPath(&path);
}
