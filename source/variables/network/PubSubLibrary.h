// The publish-subscribe module, which carries the values of variables over the network. Any thread
// may call its routines. Each returns at once, with 0 or a code. The module identifies connections
// by number; values are variants, and addresses are those of the network transport. The module sets
// occurrences on a thread of its own.
#pragma once
#include "external/ModuleEntries.h"
#include "services/errors/ErrorClusters.h"
#include "variables/JQStatus.h"
#include <string>
#include <vector>

class ATime128;
class JqVariant;

namespace fq::variable {

// Lists that the module fills. The caller owns the handles, and passes them with room for one
// element and the count 0.
struct PubSubItem {
    enum Kind : uint8_t { kProcess = 0, kFolder = 1, kVariable = 2 };
    uint8_t kind;
    LStrHandle name;
};
struct PubSubItems {
    int32_t count;
    PubSubItem items[1];
};
struct PubSubErrors {
    struct Entry {
        uint32_t isError;
        int32_t code;
    };
    int32_t count;
    Entry entries[1];
};

struct PubSubEntries {
    int32_t (*listChildren)(const char* address, PubSubItems** items, ErrorIOClust* error);  // the module may lack this routine
    void (*unused[5])();
    // Opens a connection. *connection can be used with all other routines at once, even while it is
    // still connecting. *errorStatus becomes 1 after an error; otherwise the code is a warning.
    int32_t (*connect)(const char* address, uint8_t option1, uint32_t accessMode, int32_t parameterA, int32_t parameterB, uint8_t isPlain,
                       uint32_t readOccurrence, uint32_t writeOccurrence, uint8_t nodeFlag, uint32_t* connection, uint32_t* errorStatus);
    int32_t (*disconnect)(uint32_t connection);  // afterwards the module sets none of the connection's occurrences
    // *waitFlag is 1 if the reader waits for a new value. The module must clear it when it returns
    // one; otherwise the reader continues to wait.
    int32_t (*read)(uint32_t connection, JqVariant* value, uint64_t* unused, ATime128* time, int32_t* errorStatus, uint8_t* waitFlag);
    int32_t (*write)(uint32_t connection, const JqVariant* value, int32_t* errorStatus);
    int32_t (*changeReadWriteMode)(uint32_t connection, uint32_t accessMode);
    // accessMode selects the read or the write buffer. *waiting becomes the number of values in it.
    // All outputs may be null.
    int32_t (*getBufferStats)(uint32_t connection, uint32_t accessMode, uint32_t* waiting, uint32_t*, uint32_t*, uint32_t*);
    int32_t (*isConnectionSuccessful)(uint32_t connection, uint8_t* successful);
    int32_t (*currentlyConnected)(uint32_t connection, uint8_t* connected);
    int32_t (*getCurrentErrorStatus)(uint32_t connection, PubSubErrors** errors);
    int32_t (*changeTimestampMode)(uint32_t connection, int32_t on);
    int32_t (*serializedDataToVariant)(const void* bytes, uint32_t size, JqVariant* value);  // the module may lack this routine
    // With subscribe the module itself moves a variable's values to or from a FIFO. It takes over
    // defaultValue unless it fails. The module may lack subscribe and unsubscribe.
    int32_t (*subscribe)(const char* address, void* fifo, JqVariant* defaultValue, uint32_t waveforms, uint32_t points, uint32_t flexType, uint8_t reads,
                         uint8_t option, uint32_t hasTimestamps, int32_t setting2, int32_t setting1, uint32_t* word, uint32_t extra,
                         const void* readFifo, const void* writeFifo, int32_t (*occur)(uint32_t occurrence), uint32_t* subscription);
    int32_t (*unsubscribe)(uint32_t subscription);
    int32_t (*getQuality)(uint32_t connection, uint64_t* quality, int32_t* detail);
};

// Loads the module on the first call. Returns null if that fails; callers then report
// kNoPubSubLibraryErr.
const PubSubEntries* GetPubSubLibrary();
const PubSubEntries* GetPubSubLibraryIfLoaded();  // for callers that have a connection
void UnloadPubSubLibrary();  // call only when no other thread uses the module

// An item directly below an address, as ListPubSubChildren returns them. After an error the status
// has the module's code.
struct PubSubChild {
    uint8_t kind;  // a PubSubItem::Kind
    std::string name;
};
std::vector<PubSubChild> ListPubSubChildren(const std::string& kavloAddress, JQStatus& status);

}  // namespace fq::variable
