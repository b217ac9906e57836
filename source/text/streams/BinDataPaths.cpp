/*
 * Holds the two functions that binary streams use for paths, with defaults that apply until others
 * are installed.
 */
#include "text/streams/BinDataPaths.h"
#include "core/DebugStream.h"

static uint32_t FlattenNothing(PathRef*, OutputBuf*, const Endianizer*)
{
    DBG_REPORT(kDWarn, "A path was written before there are paths");
    return 0;
}

static MgErr UnflattenNothing(InputBuf*, PathRef**, const Endianizer*) { return kNotSupportedErr; }

// Constant initialization makes the defaults available before any constructor of a global runs.
static constinit BinDataPathProcs gBinDataPathProcs = {FlattenNothing, UnflattenNothing};

void SetBinDataPathProcs(const BinDataPathProcs& procs) { gBinDataPathProcs = procs; }
const BinDataPathProcs& GetBinDataPathProcs() { return gBinDataPathProcs; }
