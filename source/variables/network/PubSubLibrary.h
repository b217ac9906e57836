// The module that carries the values of variables over the network. Any thread may call it; each routine answers at once,
// with 0 or a code. A connection is the module's number, values are variants, and addresses are those of the network transport.
// The module sets occurrences on a thread of its own.
#pragma once
#include "external/ModuleEntries.h"
#include "services/errors/ErrorClusters.h"
#include "variables/JQStatus.h"
#include <string>
#include <vector>

class ATime128;
class JqVariant;

namespace fq::variable {

// Lists that the module fills: the handles are the caller's, and begin with one element's room and the count 0.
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
    int32_t (*listChildren)(const char* address, PubSubItems** items, ErrorIOClust* error);  // may be null
    void (*unused[5])();
    // *connection is good for all other routines from now on, even while it is still connecting. *errorStatus becomes 1 with an
    // error; a code without it is a warning.
    int32_t (*connect)(const char* address, uint8_t option1, uint32_t accessMode, int32_t parameterA, int32_t parameterB, uint8_t isPlain,
                       uint32_t readOccurrence, uint32_t writeOccurrence, uint8_t nodeFlag, uint32_t* connection, uint32_t* errorStatus);
    int32_t (*disconnect)(uint32_t connection);  // no occurrence is set any more
    // *waitFlag comes in as 1 when the reader waits for news. The module has to clear it when it gives a value, or he waits on.
    int32_t (*read)(uint32_t connection, JqVariant* value, uint64_t* unused, ATime128* time, int32_t* errorStatus, uint8_t* waitFlag);
    int32_t (*write)(uint32_t connection, const JqVariant* value, int32_t* errorStatus);
    int32_t (*changeReadWriteMode)(uint32_t connection, uint32_t accessMode);
    // The access mode says which buffer. The outputs may be null; the first is how many values wait there.
    int32_t (*getBufferStats)(uint32_t connection, uint32_t accessMode, uint32_t* waiting, uint32_t*, uint32_t*, uint32_t*);
    int32_t (*isConnectionSuccessful)(uint32_t connection, uint8_t* successful);
    int32_t (*currentlyConnected)(uint32_t connection, uint8_t* connected);
    int32_t (*getCurrentErrorStatus)(uint32_t connection, PubSubErrors** errors);
    int32_t (*changeTimestampMode)(uint32_t connection, int32_t on);
    int32_t (*serializedDataToVariant)(const void* bytes, uint32_t size, JqVariant* value);  // may be null
    // The module moves the values of a variable to a FIFO, or from there, by itself. The default value is its own, unless it fails.
    // Both may be null.
    int32_t (*subscribe)(const char* address, void* fifo, JqVariant* defaultValue, uint32_t waveforms, uint32_t points, uint32_t flexType, uint8_t reads,
                         uint8_t option, uint32_t hasTimestamps, int32_t setting2, int32_t setting1, uint32_t* word, uint32_t extra,
                         const void* readFifo, const void* writeFifo, int32_t (*occur)(uint32_t occurrence), uint32_t* subscription);
    int32_t (*unsubscribe)(uint32_t subscription);
    int32_t (*getQuality)(uint32_t connection, uint64_t* quality, int32_t* detail);
};

// Loads the module at the first call. Null: kNoPubSubLibraryErr.
const PubSubEntries* GetPubSubLibrary();
const PubSubEntries* GetPubSubLibraryIfLoaded();  // for who has a connection
void UnloadPubSubLibrary();  // nobody may be calling it

// What lies below an address. The status has the module's code.
struct PubSubChild {
    uint8_t kind;  // a PubSubItem::Kind
    std::string name;
};
std::vector<PubSubChild> ListPubSubChildren(const std::string& kavloAddress, JQStatus& status);

}  // namespace fq::variable
