#include "variables/streams/StreamLibrary.h"
#include "variables/streams/P2PStream.h"

namespace fq::variable {

static MgErr StartModule(const StreamEntries& entries)
{
    int32_t status = 0;
    const MgErr thrown = CallModule([&]() -> MgErr { return entries.initStreamManager(&status, GetP2PDataConverterFactory()), kNoErr; }, MgErr(kFailureErr));
    return thrown ? thrown : status;
}

static constexpr ModuleEntryName kNames[] = {  // ORDER StreamEntries
    {"fq_nwstreams_initStreamManager"},
    {"fq_nwstreams_uninitStreamManager"},
    {"fq_nwstreams_createRemoteWriterStream"},
    {"fq_nwstreams_createRemoteReaderStream"},
    {"fq_nwstreams_linkStream"},
    {"fq_nwstreams_isStreamLinked"},
    {"fq_nwstreams_linkTimedOutStream"},
    {"fq_nwstreams_activateStream"},
    {"fq_nwstreams_removeStream"},
    {"fq_nwstreams_getStreamRefnum"},
    {"fq_nwstreams_readStream"},
    {"fq_nwstreams_writeStream"},
    {"fq_nwstreams_multiReadStream"},
    {"fq_nwstreams_multiWriteStream"},
    {"fq_nwstreams_clearStream"},
    {"fq_nwstreams_getBufferInfo"},
    {"fq_nwstreams_getRemoteBufferInfo"},
    {"fq_nwstreams_getAllowedAccess"},
    {"fq_nwstreams_getDataType"},
    {"fq_nwstreams_setFlushStream"},
    {"fq_nwstreams_getConnectionInfo"},
};

// Sites have the file with and without an extension.
static MgErr OpenEitherName(const char* name, ExtLib_t** library)
{
    return LoadExternalLibFromResDir(name, library) ? OpenModuleOfResDir(name, library) : MgErr(kNoErr);
}
static constinit ModuleEntries<StreamEntries> gStreamLibrary("fq_nwstreams", kNames, StartModule, OpenEitherName);

const StreamEntries* GetStreamLibrary(MgErr* err)
{
    const StreamEntries* const entries = gStreamLibrary.Get(err);
    if (*err == kNotFoundErr)
        *err = kNoStreamLibraryErr;
    return entries;
}

void UnloadStreamLibrary()
{
    int32_t unused = 0;
    if (const StreamEntries* const entries = gStreamLibrary.GetIfLoaded())
        (void)CallModule([&]() -> MgErr { return entries->uninitStreamManager(&unused), kNoErr; }, MgErr(kFailureErr));
    gStreamLibrary.Unload();
}

}  // namespace fq::variable
