// How the values of terminals travel. Each call of a unit brings their types along, but they hardly ever change: so a connection
// remembers those of the units that were called last. Main loop.
#pragma once
#include "types/kinds/containers/TDFunction.h"
#include <string>
#include <vector>

class TCPPacketInflateHelper;
class TCPServerPacket;

struct FlatTerminal {
    TDR type;
    std::string flatType;  // which travels ahead of each value. Empty: it has no such form, or there was no memory
    TerminalFlags flags;
    uint32_t plainSize;    // of a number that travels as it lies in memory; 0: of others

    bool IsOutput() const { return flags & kTerminalOutput; }
    int32_t Put(TCPServerPacket& packet, const void* value, uint32_t peerVersion) const;  // how many bytes
    // From the next size bytes, which stay, into a value that exists. kFailureErr: there is one of another type, by those flags.
    [[nodiscard]] MgErr Read(TCPPacketInflateHelper& reader, uint32_t size, void* value, CmpFlags compareFlags, uint32_t peerVersion,
                             OrNull<const JQContext*> context) const;
};

class FlatPanes {
public:
    // One for each terminal, until this is called again. JQExcept, std::bad_alloc
    const std::vector<FlatTerminal>& Of(const TDRFunction& pane, uint32_t peerVersion);

private:
    struct Pane {
        TDRFunction type;
        std::vector<FlatTerminal> terminals;
        bool isWhole;  // else there was perhaps only no memory
    };
    std::vector<Pane> m_panes;  // the one called last is the first
};
