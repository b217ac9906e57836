// One connection to a variable on the network, for a node or for an object that was opened by address. The publish-subscribe
// module does the work; without it each call answers kNoPubSubLibraryErr. A connection belongs to one user at a time.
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

    // The mode says which occurrences its connections have. The flag goes to the module.
    NetworkPublishedRuntimeImplementation(dynamic::AccessRights accessMode, bool nodeFlag);
    // Disconnects, if that hasn't been done: only then may the occurrences and variants go.
    ~NetworkPublishedRuntimeImplementation();
    NetworkPublishedRuntimeImplementation(const NetworkPublishedRuntimeImplementation&) = delete;
    NetworkPublishedRuntimeImplementation& operator=(const NetworkPublishedRuntimeImplementation&) = delete;

    // Ends the connection that there was, and wakes who waits for it. The new one may still be connecting afterwards:
    // finishSyncOpen tells. *deferredStatus: 1 for an error. The parameters come from the variable's configuration; -1 and 1
    // when there is none.
    // parameterA: from the variable's configuration. Without one A is -1 and B is 1; above 1, B values are kept.
    int32_t open(const std::string& kavloAddress, dynamic::AccessRights accessMode, NodeOption option1, int32_t parameterA,
                 int32_t parameterB, uint32_t* deferredStatus);  // *deferredStatus: 1 for an error
    // For nodes: what goes wrong is kept, and answered by each read and write.
    // direction: not 0: the node writes.
    int32_t connectForNode(const std::string& kavloAddress, uint32_t direction, NodeOption option1, int32_t parameterA,
                           int32_t parameterB);
    void warnIfSound(int32_t code);  // answered by each access that would be clean
    int32_t close();                 // fine without a connection

    // Converted to the type, which is that of the datum. One lock serves the values of all connections.
    int32_t read(const TDR& type, OrNull<void*> data, OrNull<ATime128*> time, Bool32* errorStatus, OrNull<WaitFlag> waitFlag);
    int32_t write(const TDR& type, OrNull<const void*> data, Bool32* errorStatus);

    // The same for objects. The flag says that there is nothing new; it may be null.
    // bufferCount: how many values may wait to be read, from 1.
    void open(const std::string& kavloAddress, dynamic::AccessRights accessMode, bool readTimestamps, uint32_t bufferCount, JQStatus& status);
    void read(const TDR& type, OrNull<void*> data, OrNull<ATime128*> time, OrNull<WaitFlag> waitFlag, JQStatus& status);
    void write(const TDR& type, OrNull<const void*> data, JQStatus& status);

    int32_t reopen(dynamic::AccessRights accessMode);
    int32_t enableTimestamps();
    int32_t getNumElementsInReadBuffer(uint32_t* waiting);
    int32_t finishSyncOpen(uint8_t* successful);  // whether connecting has succeeded
    int32_t isConnected(uint8_t* connected);
    int32_t getQuality(OrNull<std::vector<ErrorIOClust>*> errors);  // appends them
    int32_t getRawQuality(uint64_t* quality, int32_t* code);
    uint32_t getOccurrence(dynamic::AccessRights access) const { return access & kReads ? m_readOccurrence : m_writeOccurrence; }

    static MgErr createVariantGuard();  // VariableComponent has it made and destroyed
    static void destroyVariantGuard();

private:
    template <class Ask> int32_t AskModule(Ask askModule);
    void RenewOccurrence(AccessMode direction, std::atomic<uint32_t>* occurrenceInOut);
    int32_t TakeValue(const TDR& type, Bool32* errorStatus, WaitFlag waitFlag);
    int32_t ReadValue(const TDR& type, OrNull<void*> data, OrNull<ATime128*> time, Bool32* errorStatus, OrNull<WaitFlag> waitFlag);
    int32_t WriteValue(const TDR& type, OrNull<const void*> data, Bool32* errorStatus);
    int32_t WithDeferred(int32_t code, Bool32* errorStatusInOut) const;

    static ThMutex m_variantGuard;  // one for all: modules count on it

    std::atomic<uint32_t> m_connection = 0;  // the module's; it may end while somebody reads
    uint32_t m_deferredStatus = 0;  // not 0: each read and write answers the code
    int32_t m_deferredCode = 0;
    std::atomic<uint32_t> m_readOccurrence = 0, m_writeOccurrence = 0;  // of the last connection
    const uint32_t m_directions;
    const bool m_nodeFlag;
    JqVariant *m_readVariant, *m_writeVariant;  // counted: the module may keep them
    struct Taken {
        ATime128 written;
        int32_t code;
    };
    std::optional<Taken> m_taken;  // the value for reading, until the program has it
    bool m_isBuffered = false;     // else the newest value can be read again
};

// The address under which a variable is found on the network, with its machine's alias resolved; for variables of all
// kinds that lie there. Without such an alias it is the configured text, and fallback is set.
struct ResolvedAddress {
    std::string address;
    bool fallback = false;
};
ResolvedAddress ResolveVariableAddress(OrNull<JQContext*> context, const std::string& variablePath, OrNull<LStrHandle> configured);  // variablePath: as \\Rig\Tank\Level

}  // namespace fq::variable
