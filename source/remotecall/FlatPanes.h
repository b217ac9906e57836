// How the values of a unit's terminals are sent. Each call of a unit also sends their types, which hardly ever change. So a connection
// caches the flattened types of the units called last. Main loop only.
#pragma once
#include "types/kinds/containers/TDFunction.h"
#include <string>
#include <vector>

class TCPPacketInflateHelper;
class TCPServerPacket;

struct FlatTerminal {
    TDR type;
    std::string flatType;  // sent before each value. Empty if the type has no such form, or there was no memory
    TerminalFlags flags;
    // Size of a number that is sent as it lies in memory; 0 for all other types.
    uint32_t plainSize;

    bool IsOutput() const { return flags & kTerminalOutput; }
    int32_t Put(TCPServerPacket& packet, const void* value, uint32_t peerVersion) const;  // returns the number of bytes
    // Reads the next `size` bytes into an existing value, without moving the reader's position. Returns kFailureErr if they hold a
    // value of another type, compared with compareFlags.
    [[nodiscard]] MgErr Read(TCPPacketInflateHelper& reader, uint32_t size, void* value, CmpFlags compareFlags, uint32_t peerVersion,
                             OrNull<const JQContext*> context) const;
};

class FlatPanes {
public:
    // Returns one entry for each terminal, valid until the next call. Throws JQExcept or std::bad_alloc.
    const std::vector<FlatTerminal>& Of(const TDRFunction& pane, uint32_t peerVersion);

private:
    struct Pane {
        TDRFunction type;
        std::vector<FlatTerminal> terminals;
        bool isWhole;  // false if an entry is incomplete, perhaps for want of memory
    };
    std::vector<Pane> m_panes;  // the one called last is first
};
