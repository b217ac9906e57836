// One command of the development host, and the object that it is about. While a command waits, further messages may arrive. So its
// header is a copy, but its data are only valid until it waits.
#pragma once
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"

class Gexon;

class HostCommand;

struct HostCommandKind {
    RTOpCode opCode;
    void (*run)(HostCommand& command);
    RTOpCode answer = kNoOp;  // kNoOp: the host doesn't wait for an answer
    bool needsSpace = false;  // without a unit's data space it does nothing, and isn't answered
};

class HostCommand {
public:
    HostCommand(RTEmbConnection* connection, const HostCommandKind& kind);

    RTEmbConnection& Connection() const { return m_connection; }
    RTProtocol* Protocol() const { return m_connection.Protocol(); }  // null if the connection has ended
    JQContext* Context() const { return m_connection.Context(); }
    const RTCommandHeader& Header() const { return m_header; }
    std::span<const uint8_t> Data() const { return m_connection.Tail(); }
    std::span<const uint8_t> Counted() const;  // the part after the data's own length field; empty if that is wrong
    std::span<const uint8_t> CountedText() const;  // as Counted, for a text that also begins with its length

    DownLoadableLinkObj* Object() const { return m_object.Get(); }
    Gexon* Unit() const;  // null if it is about something else, or the unit has been deleted
    DataSpace* Space() const;

    // Makes a channel for the object, with the host's number for it. Returns kNoCodeLoadedErr if the host has used another number
    // before, or if no channel can be made.
    [[nodiscard]] MgErr NameChannel(DownLoadableLinkObj* object, const char* who) const;

    // Sends the answer that belongs to this kind of command. Acknowledge also names the object; AcknowledgeBare doesn't.
    void Acknowledge(MgErr err = kNoErr, uint32_t dataWord = 0) { Answer(Object(), m_header.hostChannel, err, dataWord); }
    void AcknowledgeBare(MgErr err = kNoErr, std::string_view data = {}) { Answer(nullptr, 0, err, 0, data); }
    void Answer(OrNull<DownLoadableLinkObj*> object, uint32_t hostChannelOrNone, MgErr err, uint32_t dataWord = 0, std::string_view data = {});
    RTAnswer AnswerLater();  // to be completed and sent by the code that does the work
    bool Waits() const { return m_kind.answer && !m_isAnswered; }  // whether the host still waits for an answer

private:
    RTEmbConnection& m_connection;
    const HostCommandKind& m_kind;
    const RTCommandHeader m_header;
    const DownLoadableWatcher m_object;
    bool m_isAnswered = false;
};

void FinishTestDLLLoadable(HostCommand& command);  // tests which shared libraries can be loaded here
void FinishDownLoadJQSB(HostCommand& command);     // receives the code of a code-interface node
void UpdateRemoteTagList(HostCommand& command);
void FinishSetCfgInfo(HostCommand& command);  // receives changes of the preferences

// The kinds of commands, by subject. Each function lies in a file of its own.
std::span<const HostCommandKind> CommandsForUnits();
std::span<const HostCommandKind> CommandsForObjects();
std::span<const HostCommandKind> CommandsForTheEngine();
std::span<const HostCommandKind> CommandsThatDownload();
