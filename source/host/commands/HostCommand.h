// One command of the development host, with what it is about. What a command waits for may bring further messages, so its
// header is a copy; its data stay only until then.
#pragma once
#include "host/connection/Channels.h"
#include "host/connection/RTEmbConnection.h"

class Gexon;

class HostCommand;

struct HostCommandKind {
    RTOpCode opCode;
    void (*run)(HostCommand& command);
    RTOpCode answer = kNoOp;  // none: the host doesn't wait for one
    bool needsSpace = false;  // without a unit's data space it does nothing, and isn't answered
};

class HostCommand {
public:
    HostCommand(RTEmbConnection* connection, const HostCommandKind& kind);

    RTEmbConnection& Connection() const { return m_connection; }
    RTProtocol* Protocol() const { return m_connection.Protocol(); }  // null: the connection has ended
    JQContext* Context() const { return m_connection.Context(); }
    const RTCommandHeader& Header() const { return m_header; }
    std::span<const uint8_t> Data() const { return m_connection.Tail(); }
    std::span<const uint8_t> Counted() const;  // data that begin with their own length; empty: a wrong one
    std::span<const uint8_t> CountedText() const;  // the same, of a text that has its length, too

    DownLoadableLinkObj* Object() const { return m_object.Get(); }
    Gexon* Unit() const;  // null: it is about something else, or the unit has gone
    DataSpace* Space() const;

    // Both sides have a number for the object from now on. kNoCodeLoadedErr: the host has named it otherwise before, or it can't get one.
    [[nodiscard]] MgErr NameChannel(DownLoadableLinkObj* object, const char* who) const;

    // Says how it went, and about what; bare, only how. The command's kind knows by which message.
    void Acknowledge(MgErr err = kNoErr, uint32_t dataWord = 0) { Answer(Object(), m_header.hostChannel, err, dataWord); }
    void AcknowledgeBare(MgErr err = kNoErr, std::string_view data = {}) { Answer(nullptr, 0, err, 0, data); }
    void Answer(OrNull<DownLoadableLinkObj*> object, uint32_t hostChannelOrNone, MgErr err, uint32_t dataWord = 0, std::string_view data = {});
    RTAnswer AnswerLater();  // to be filled, and sent by who does the work
    bool Waits() const { return m_kind.answer && !m_isAnswered; }  // the host does

private:
    RTEmbConnection& m_connection;
    const HostCommandKind& m_kind;
    const RTCommandHeader m_header;
    const DownLoadableWatcher m_object;
    bool m_isAnswered = false;
};

void FinishTestDLLLoadable(HostCommand& command);  // which shared libraries can be loaded here
void FinishDownLoadJQSB(HostCommand& command);     // the code of a code-interface node
void UpdateRemoteTagList(HostCommand& command);
void FinishSetCfgInfo(HostCommand& command);  // changes of the preferences

// Each file has the kinds of one subject.
std::span<const HostCommandKind> CommandsForUnits();
std::span<const HostCommandKind> CommandsForObjects();
std::span<const HostCommandKind> CommandsForTheEngine();
std::span<const HostCommandKind> CommandsThatDownload();
