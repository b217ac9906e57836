// One connection to a variable on the network, for a node or for an object that was opened by
// address. The publish-subscribe module does the work; without that module each call returns
// kNoPubSubLibraryErr. A connection belongs to one user at a time.
#pragma once
#include "core/threads/ThMutex.h"
#include "core/times/Clock.h"
#include "types/core/variants/JqVariant.h"
#include "variables/JQStatus.h"
#include "variables/nodes/NodeData.h"
#include "variables/objects/IObject.h"
#include <atomic>
#include <optional>
#include <string>
#include <vector>

struct ErrorIOClust;

namespace fq::variable {

class NetworkPublishedRuntimeImplementation {
public:
    enum AccessMode : uint32_t { kReads = 1, kWrites = 2 };

    // accessMode says which occurrences the connections have. nodeFlag is passed on to the module.
    NetworkPublishedRuntimeImplementation(dynamic::AccessRights accessMode, bool nodeFlag);
    // Disconnects if necessary. The occurrences and variants are only released after that.
    ~NetworkPublishedRuntimeImplementation();
    NetworkPublishedRuntimeImplementation(const NetworkPublishedRuntimeImplementation&) = delete;
    NetworkPublishedRuntimeImplementation& operator=(const NetworkPublishedRuntimeImplementation&) = delete;

    // Closes any earlier connection, waking all threads that wait for it, and opens a new one. That
    // may still be connecting when open returns; finishSyncOpen tells whether it succeeded.
    // parameterA and parameterB come from the variable's configuration; without one they are -1 and
    // 1. If parameterB is above 1, that many values are buffered.
    int32_t open(const std::string& kavloAddress, dynamic::AccessRights accessMode, uint32_t option1, int32_t parameterA,
                 int32_t parameterB, uint32_t* deferredStatus);  // *deferredStatus: 1 for an error
    // Opens the connection of a node, which writes if direction isn't 0. An error is kept, and
    // returned by each read and write.
    int32_t connectForNode(const std::string& kavloAddress, uint32_t direction, uint32_t option1, int32_t parameterA,
                           int32_t parameterB);
    void warnIfSound(int32_t code);  // each later access returns the code as a warning, unless it has one of its own
    int32_t close();                 // allowed without a connection

    // These two convert values to or from the type, which is that of the datum. One lock guards the
    // values of all connections.
    int32_t read(const TDR& type, OrNull<void*> data, OrNull<ATime128*> time, Bool32* errorStatus, OrNull<uint8_t*> waitFlag);
    int32_t write(const TDR& type, OrNull<const void*> data, Bool32* errorStatus);

    // These three serve objects that were opened by address. bufferCount is how many values may
    // wait to be read, at least 1. *waitFlag says that there is no new value.
    void open(const std::string& kavloAddress, dynamic::AccessRights accessMode, bool readTimestamps, uint32_t bufferCount, JQStatus& status);
    void read(const TDR& type, OrNull<void*> data, OrNull<ATime128*> time, OrNull<uint8_t*> waitFlag, JQStatus& status);
    void write(const TDR& type, OrNull<const void*> data, JQStatus& status);

    int32_t reopen(dynamic::AccessRights accessMode);
    int32_t enableTimestamps();
    int32_t getNumElementsInReadBuffer(uint32_t* waiting);
    int32_t finishSyncOpen(uint8_t* successful);  // *successful: whether connecting has succeeded
    int32_t isConnected(uint8_t* connected);
    int32_t getQuality(OrNull<std::vector<ErrorIOClust>*> errors);  // appends them
    int32_t getRawQuality(uint64_t* quality, int32_t* code);
    uint32_t getOccurrence(dynamic::AccessRights access) const { return access & kReads ? m_readOccurrence : m_writeOccurrence; }

    static MgErr createVariantGuard();  // called by VariableComponent, as is destroyVariantGuard
    static void destroyVariantGuard();

private:
    template <class Ask> int32_t AskModule(Ask askModule);
    void RenewOccurrence(AccessMode direction, std::atomic<uint32_t>* occurrenceInOut);
    int32_t TakeValue(const TDR& type, Bool32* errorStatus, uint8_t* waitFlag);
    int32_t ReadValue(const TDR& type, OrNull<void*> data, OrNull<ATime128*> time, Bool32* errorStatus, OrNull<uint8_t*> waitFlag);
    int32_t WriteValue(const TDR& type, OrNull<const void*> data, Bool32* errorStatus);
    int32_t WithDeferred(int32_t code, Bool32* errorStatusInOut) const;

    static ThMutex m_variantGuard;  // one lock for all connections, because modules count on it

    std::atomic<uint32_t> m_connection = 0;  // the module's number; the connection may be closed while another thread reads
    uint32_t m_deferredStatus = 0;  // if not 0, each read and write returns m_deferredCode
    int32_t m_deferredCode = 0;
    std::atomic<uint32_t> m_readOccurrence = 0, m_writeOccurrence = 0;  // of the newest connection
    const uint32_t m_directions;
    const bool m_nodeFlag;
    JqVariant *m_readVariant, *m_writeVariant;  // reference-counted, because the module may keep them
    struct Taken {
        ATime128 written;
        int32_t code;
    };
    std::optional<Taken> m_taken;  // the value that was read from the module, until the program has taken it
    bool m_isBuffered = false;     // if false, the newest value can be read repeatedly
};

// The address under which a variable is found on the network, with the alias of its machine
// resolved. It serves all kinds of variables on the network. If the machine has no alias, the
// address is the configured text, and fallback is set.
struct ResolvedAddress {
    std::string address;
    bool fallback = false;
};
// variablePath has the form \\Rig\Tank\Level.
ResolvedAddress ResolveVariableAddress(OrNull<JQContext*> context, const std::string& variablePath, OrNull<LStrHandle> configured);

}  // namespace fq::variable
