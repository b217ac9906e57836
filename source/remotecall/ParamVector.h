// The properties of an object, or the parameters of a method, in a request and its reply. Their types are checked when the request is
// read. After that values are read and written in place.
#pragma once
#include "remotecall/SentTypes.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "remotecall/TCPServerPacket.h"
#include "server/ServerCalls.h"
#include <functional>

// Additional data that clients may send with an entry if they know more about an object than this engine does.
struct ParamDescriptor {
    char* texts[2];       // null: empty
    uint16_t numbers[2];
};
static_assert(sizeof(ParamDescriptor) == 12);

constexpr uint32_t kFirstWithFlags = 0x08008000, kFirstWithLongOwnFlags = 0x08506009;  // since these versions

// Members of plug-ins, of external classes and of the container that displays plug-ins have flags of their own: one for each entry, and
// one for a method. So does a method whose number only the peer knows.
constexpr bool HaveOwnFlags(bool isPlugIn, int32_t classId)
{
    constexpr int32_t kPlugInContainer = 71;
    return isPlugIn || classId == kPlugInContainer;
}
constexpr bool HasMethodOwnFlags(bool isPlugIn, int32_t classId, int32_t method, uint32_t peerVersion)
{
    return HaveOwnFlags(isPlugIn, classId) || (method < 0 && peerVersion >= kFirstWithFlags);
}

class ParamVector {
public:
    enum Kind { kProperties, kPropertiesWithOwnFlags, kParameters, kParametersWithOwnFlags };
    using TypeOf = std::function<const TDR&(const JQObjParamRec& entry, int32_t i)>;  // this engine's type of an entry; null: any type

    ParamVector() = default;
    ~ParamVector();
    ParamVector(const ParamVector&) = delete;
    ParamVector& operator=(const ParamVector&) = delete;

    // Reads the entries. countOrAny is the number of a method's parameters, and the last optionalCountOrAny of them may be missing; -1:
    // any number. Returns kArgErr for too many or too few, kMemErr, or kFailureErr if a type doesn't fit.
    [[nodiscard]] MgErr Read(TCPPacketInflateHelper& reader, SentTypes& types, Kind kind, uint32_t peerVersion, int32_t countOrAny,
                             int32_t optionalCountOrAny, const TypeOf& typeOf);

    void DropValue(int32_t i);  // as if the client had sent no value
    void DropOutputs();         // as if the client wanted to read nothing

    int32_t Count() const { return int32_t(m_entries.size()); }
    JQObjParamRec* Entries() { return m_entries.data(); }
    const JQObjParamRec* Entries() const { return m_entries.data(); }

    struct Outcome {  // of a request for properties
        uint32_t failingIndex;  // counts from 1; 0: none
        MgErr error;
        ConstPStr text;
    };
    // Writes the entries into the reply. A null `outcome` means that they are parameters. With hasOwnFlags, older clients also get each
    // entry's flags in full.
    void Put(TCPServerParamPacket& packet, uint32_t peerVersion, OrNull<const Outcome*> outcome, bool hasOwnFlags) const;

private:
    struct Reading;
    int32_t PutEntry(TCPServerParamPacket& packet, uint32_t peerVersion, int32_t i) const;

    std::vector<JQObjParamRec> m_entries;
    std::vector<SentTypePtr> m_clientTypes;  // one for each entry; null: the client sent none, or gets this engine's
};
