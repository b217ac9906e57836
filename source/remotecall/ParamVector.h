// The properties, or the parameters of a method, that travel with a request and its reply. The types are checked when they are read;
// the values then go in and out in place.
#pragma once
#include "remotecall/SentTypes.h"
#include "remotecall/TCPPacketInflateHelper.h"
#include "remotecall/TCPServerPacket.h"
#include "server/ServerCalls.h"
#include <functional>

// What may come with an entry from clients that know more of an object than this engine.
struct ParamDescriptor {
    char* texts[2];       // null: empty
    uint16_t numbers[2];
};
static_assert(sizeof(ParamDescriptor) == 12);

constexpr uint32_t kFirstWithFlags = 0x08008000, kFirstWithLongOwnFlags = 0x08506009;  // versions

// Members of plug-ins, of external classes and of the container that displays plug-ins carry own flags: with every entry, and once for
// a method. So does a method that only the peer numbers.
constexpr bool HaveOwnFlags(bool isPlugIn, int32_t classId)
{
    constexpr int32_t kPlugInContainer = 71;
    return isPlugIn || classId == kPlugInContainer;
}
constexpr bool HasMethodOwnFlags(bool isPlugIn, int32_t classId, int32_t method, uint32_t peerVersion)
{
    return HaveOwnFlags(isPlugIn, classId) || (method < 0 && peerVersion >= kFirstWithFlags);
}

// Whether a value of the one type can be read as the other: names, typedefs and the items of enums may differ.
bool IsLaidOutAs(const TDR& type, const TDR& other);

class ParamVector {
public:
    enum Kind { kProperties, kPropertiesWithOwnFlags, kParameters, kParametersWithOwnFlags };
    using TypeOf = std::function<const TDR&(const JQObjParamRec& entry, int32_t i)>;  // this engine's type; null: any

    ParamVector() = default;
    ~ParamVector();
    ParamVector(const ParamVector&) = delete;
    ParamVector& operator=(const ParamVector&) = delete;

    // A method has so many parameters, and the last ones may be missing; -1: any number. kArgErr: too many or too few, kMemErr: none,
    // kFailureErr: a type that doesn't fit.
    [[nodiscard]] MgErr Read(TCPPacketInflateHelper& reader, SentTypes& types, Kind kind, uint32_t peerVersion, int32_t countOrAny,
                             int32_t optionalCountOrAny, const TypeOf& typeOf);

    void DropValue(int32_t i);  // as if the client had sent none

    int32_t Count() const { return int32_t(m_entries.size()); }
    JQObjParamRec* Entries() { return m_entries.data(); }
    const JQObjParamRec* Entries() const { return m_entries.data(); }

    struct Outcome {  // of properties
        uint32_t failingIndex;  // from 1; 0: none
        MgErr error;
        ConstPStr text;
    };
    // Outcome null: parameters. Own flags go back whole to who sent them whole.
    void Put(TCPServerParamPacket& packet, uint32_t peerVersion, OrNull<const Outcome*> outcome, bool hasOwnFlags) const;

private:
    struct Reading;
    int32_t PutEntry(TCPServerParamPacket& packet, uint32_t peerVersion, int32_t i) const;

    std::vector<JQObjParamRec> m_entries;
    std::vector<SentTypePtr> m_clientTypes;  // one for each; null: the client sent none, or gets this engine's
};
