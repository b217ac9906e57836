// The module that links end points of network streams and transfers their elements. Its functions
// return at once, and any thread may call them. Names are UTF-16, and a refnum is the module's
// number of an end point. *status is below 0 after an error, and above 0 for a warning.
#pragma once
#include "external/ModuleEntries.h"
#include "variables/streams/DataConverters.h"

namespace fq::variable {

using StreamCallback = void (*)(uint32_t refnum);  // called on threads of the module

struct StreamEntries {
    void (*initStreamManager)(int32_t* status, nwstreams::IDataConverterFactory* factory);
    void (*uninitStreamManager)(int32_t* status);
    void (*createRemoteWriterStream)(const char16_t* name, uint32_t parameter, const hyx::BufferWrapper* type, StreamCallback mayWrite, StreamCallback linked,
                                     uint32_t* refnum, int32_t* status);
    void (*createRemoteReaderStream)(const char16_t* name, uint32_t parameter, const hyx::BufferWrapper* type, StreamCallback mayRead, StreamCallback linked,
                                     uint32_t* refnum, int32_t* status);
    void (*linkStream)(const char16_t* first, const char16_t* second, int32_t* status);
    void (*isStreamLinked)(uint32_t refnum, uint8_t* linked, int32_t* status);
    void (*linkTimedOutStream)(uint32_t refnum, int32_t* status);
    void (*activateStream)(uint32_t refnum, int32_t* status);
    void (*removeStream)(uint32_t refnum, int32_t* status);
    void (*getStreamRefnum)(const char16_t* name, uint32_t* refnum, int32_t* status);
    void (*readStream)(uint32_t refnum, void* element, int32_t* status, uint8_t* wouldBlock);
    void (*writeStream)(uint32_t refnum, const void* element, int32_t* status, uint8_t* wouldBlock);
    void (*multiReadStream)(uint32_t refnum, uint32_t count, void* array, int32_t* status, uint8_t* wouldBlock);
    void (*multiWriteStream)(uint32_t refnum, uint32_t count, const void* array, int32_t* status, uint8_t* wouldBlock);
    void (*clearStream)();
    void (*getBufferInfo)(uint32_t refnum, uint32_t* size, uint32_t* toRead, uint32_t* third, uint32_t* toWrite, int32_t* status);
    void (*getRemoteBufferInfo)(uint32_t refnum, uint32_t* first, uint32_t* second, int32_t* status);
    void (*getAllowedAccess)(uint32_t refnum, uint8_t* access, int32_t* status);
    void (*getDataType)(uint32_t refnum, hyx::BufferWrapper* type, int32_t* status);  // the bytes still belong to the module
    void (*setFlushStream)(uint32_t refnum, int8_t selector, int32_t* status);
    void (*getConnectionInfo)(uint32_t refnum, uint8_t* connected, uint32_t* disconnections, int32_t* status);
};

// Loads the module on the first call. Returns null if that fails; *err is kNoStreamLibraryErr if
// there is no module.
const StreamEntries* GetStreamLibrary(MgErr* err);
void UnloadStreamLibrary();  // call only when no thread uses the module

}  // namespace fq::variable
