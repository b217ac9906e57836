// Determines the file state of a file in a container.
#pragma once
#include "context/IPaths.h"
#include "linker/graph/LinkIdentity.h"

inline LinkFileState FileStateIn(QuadChar containerKind)  // containerKind 0: on the disk
{
    switch (containerKind) {
    case kInArchive: return kFileInContainer;
    case kInZip: return kFileInZip;
    case kInPackedLibrary: return kFileInPackedLibrary;
    default: return kFilePlain;
    }
}
