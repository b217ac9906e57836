// One channel of the I/O scan, or a container of channels, for a node or for an object that was
// opened by address. A module serves the channels; without it each call returns kNoIOLibraryErr.
// Only one user at a time may use an object.
#pragma once
#include "hyx/StringBase.h"
#include "types/core/descriptors/TDR.h"
#include "variables/JQStatus.h"
#include <string>
#include <vector>

class ATime128;

namespace fq::variable {

class IOVRuntimeImplementation {
public:
    // Which value is used: that of the last scan, the present one of the channel, or the one for
    // which the channel is configured.
    enum Mode : uint8_t { kScanned = 0, kDirect = 1, kEither = 2 };

    IOVRuntimeImplementation() : m_deferredCode(ensureLoaded()) {}
    ~IOVRuntimeImplementation();
    IOVRuntimeImplementation(const IOVRuntimeImplementation&) = delete;
    IOVRuntimeImplementation& operator=(const IOVRuntimeImplementation&) = delete;

    // *errorStatusInOut becomes 1 after an error; otherwise the code is a warning.
    int32_t setURL(const std::string& kavloAddress, Bool32* errorStatusInOut);
    int32_t openChecked(const TDR& type, Bool32* errorStatusInOut);
    void close();
    void setDeferredError(int32_t code) { m_deferredCode = code; }  // each operation will return this code

    int32_t readVariable(void* data, OrNull<ATime128*> time, Mode mode, Bool32* errorStatus);  // data: of the type with which it was opened
    int32_t writeVariable(const void* data, Mode mode, Bool32* errorStatus);
    // These two need an array with one dimension, and return kVariableTypeErr for other types.
    // Reading resizes the array, and sets the time to 0.
    int32_t readContainer(const TDR& plainArrayType, void* valueArray, OrNull<ATime128*> time, Mode mode, Bool32* errorStatus);
    int32_t writeContainer(const TDR& plainArrayType, const void* valueArray, Mode mode, Bool32* errorStatus);

    const std::string& address() const { return m_address; }
    bool isImmediate() const { return m_immediate; }  // whether nodes access the channel in the mode kDirect; otherwise they use kScanned
    void setImmediate(bool immediate) { m_immediate = immediate; }

    // -- Functions that take an address, and need no open channel.
    struct Child {
        std::string address, className;
    };
    static int32_t ensureLoaded();
    static int32_t checkReadWriteAccess(const hyx::WString& kavloAddress, uint8_t* readable, uint8_t* writable);
    static int32_t getVarDatatype(const hyx::WString& kavloAddress, TDR* type);
    static int32_t resolveURLAndGetLeafClassName(const std::string& kavloAddress, const std::string& classNameOrAny, std::string* urlText, std::string* leafClassName);
    static int32_t getChildren(const hyx::WString& kavloAddress, std::vector<Child>* children);  // appends them

private:
    int32_t open(const TDR& type);
    void closeReference();
    template <class Call> int32_t Access(Bool32* errorStatus, Call call);

    uint32_t m_reference = 0;                  // the module's number; 0 if closed
    uint32_t m_readSize = 0, m_writeSize = 0;  // number of elements in a container
    int32_t m_deferredCode;
    std::string m_address;
    bool m_immediate = false;
};

}  // namespace fq::variable
