// One channel of the I/O scan, or a container of channels, for a node or for an object that was opened by address. A module
// serves the channels; without it each call answers kNoIOLibraryErr. An object belongs to one user at a time.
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
    enum Mode : uint8_t { kScanned = 0, kDirect = 1, kEither = 2 };  // the value of the last scan, that of the channel itself, or as it was set up

    IOVRuntimeImplementation() : m_deferredCode(ensureLoaded()) {}
    ~IOVRuntimeImplementation();
    IOVRuntimeImplementation(const IOVRuntimeImplementation&) = delete;
    IOVRuntimeImplementation& operator=(const IOVRuntimeImplementation&) = delete;

    // *errorStatusInOut becomes 1 with an error; a code without it is a warning.
    int32_t setURL(const std::string& kavloAddress, Bool32* errorStatusInOut);
    int32_t openChecked(const TDR& type, Bool32* errorStatusInOut);
    void close();
    void setDeferredError(int32_t code) { m_deferredCode = code; }  // each operation answers it

    int32_t readVariable(void* data, OrNull<ATime128*> time, Mode mode, Bool32* errorStatus);  // a datum of the type that it was opened with
    int32_t writeVariable(const void* data, Mode mode, Bool32* errorStatus);
    // Arrays with one dimension. Reading sizes the array; its time is 0. kVariableTypeErr: not such a type
    int32_t readContainer(const TDR& plainArrayType, void* valueArray, OrNull<ATime128*> time, Mode mode, Bool32* errorStatus);
    int32_t writeContainer(const TDR& plainArrayType, const void* valueArray, Mode mode, Bool32* errorStatus);

    const std::string& address() const { return m_address; }
    bool isImmediate() const { return m_immediate; }  // the mode of nodes
    void setImmediate(bool immediate) { m_immediate = immediate; }

    // By address, without an open channel.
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

    uint32_t m_reference = 0;                  // the module's; 0: closed
    uint32_t m_readSize = 0, m_writeSize = 0;  // elements of a container
    int32_t m_deferredCode;
    std::string m_address;
    bool m_immediate = false;
};

}  // namespace fq::variable
