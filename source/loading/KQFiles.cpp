#include "loading/KQFiles.h"
#include "files/manager/FileManager.h"
#include "files/resources/ResourceManager.h"
#include "loading/LoadSources.h"
#include "loading/TypeResources.h"

LoadState::LocaterResult LocateKQSource(LinkIdentity* identity, QuadChar fileType, LoadInstrumentSource** source, LoadState* load)
{
    if (FExists(identity->GetPath()) != kFileThere) {
        load->NoteProblem(*identity, "there is no such file");
        return LoadState::kLocaterCleared;
    }
    if (const MgErr err = OpenKQFileSource(source, *identity, 0, true)) {
        load->NoteProblem(*identity, "this is no program unit, or it is damaged (error " + std::to_string(err) + ")");
        return LoadState::kLocaterCleared;
    }
    return LoadState::kFoundWhereExpected;
}

MgErr GetKQFileType(const LinkIdentity& identity, QuadChar wanted, QuadChar* typeOut)
{
    QuadChar type = 0, creator = 0;
    if (const MgErr err = RGetFileTypeAndCreator(identity.GetPath(), &type, &creator))
        return err;
    identity.SetFileStateIfUnchecked(kFilePlain);
    if (typeOut)
        *typeOut = type;
    return IsAcceptableFileType(type, wanted, true) ? kNoErr : kNotResourceFileErr;
}
