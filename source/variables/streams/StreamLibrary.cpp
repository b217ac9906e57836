#include "variables/streams/StreamLibrary.h"
#include "variables/streams/P2PStream.h"

namespace fq::variable {

static MgErr StartModule(const StreamEntries& entries)
{
    int32_t status = 0;
    const MgErr thrown = CallModule([&]() -> MgErr { return entries.initStreamManager(&status, GetP2PDataConverterFactory()), kNoErr; }, kFailureErr);
    return thrown ? thrown : status;
}

static constexpr ModuleEntry kEntries[] = {
    {offsetof(StreamEntries, initStreamManager), "fq_nwstreams_initStreamManager"},
    {offsetof(StreamEntries, uninitStreamManager), "fq_nwstreams_uninitStreamManager"},
    {offsetof(StreamEntries, createRemoteWriterStream), "fq_nwstreams_createRemoteWriterStream"},
    {offsetof(StreamEntries, createRemoteReaderStream), "fq_nwstreams_createRemoteReaderStream"},
    {offsetof(StreamEntries, linkStream), "fq_nwstreams_linkStream"},
    {offsetof(StreamEntries, isStreamLinked), "fq_nwstreams_isStreamLinked"},
    {offsetof(StreamEntries, linkTimedOutStream), "fq_nwstreams_linkTimedOutStream"},
    {offsetof(StreamEntries, activateStream), "fq_nwstreams_activateStream"},
    {offsetof(StreamEntries, removeStream), "fq_nwstreams_removeStream"},
    {offsetof(StreamEntries, getStreamRefnum), "fq_nwstreams_getStreamRefnum"},
    {offsetof(StreamEntries, readStream), "fq_nwstreams_readStream"},
    {offsetof(StreamEntries, writeStream), "fq_nwstreams_writeStream"},
    {offsetof(StreamEntries, multiReadStream), "fq_nwstreams_multiReadStream"},
    {offsetof(StreamEntries, multiWriteStream), "fq_nwstreams_multiWriteStream"},
    {offsetof(StreamEntries, clearStream), "fq_nwstreams_clearStream"},
    {offsetof(StreamEntries, getBufferInfo), "fq_nwstreams_getBufferInfo"},
    {offsetof(StreamEntries, getRemoteBufferInfo), "fq_nwstreams_getRemoteBufferInfo"},
    {offsetof(StreamEntries, getAllowedAccess), "fq_nwstreams_getAllowedAccess"},
    {offsetof(StreamEntries, getDataType), "fq_nwstreams_getDataType"},
    {offsetof(StreamEntries, setFlushStream), "fq_nwstreams_setFlushStream"},
    {offsetof(StreamEntries, getConnectionInfo), "fq_nwstreams_getConnectionInfo"},
};

// Opens the library's file, which has an extension at some sites and none at others.
static MgErr OpenEitherName(const char* name, ExtLib_t** library)
{
    return LoadExternalLibFromResDir(name, library) ? OpenModuleOfResDir(name, library) : kNoErr;
}
static constinit ModuleEntries<StreamEntries> gStreamLibrary("fq_nwstreams", kEntries, StartModule, OpenEitherName);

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
        (void)CallModule([&]() -> MgErr { return entries->uninitStreamManager(&unused), kNoErr; }, kFailureErr);
    gStreamLibrary.Unload();
}

}  // namespace fq::variable
