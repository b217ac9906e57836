/*
 * Lets a client's command run later, when the main thread reaches a suitable loop. Later copies
 * the header and data, since the originals may be gone by then, and RunNow rebuilds the command
 * from the copy.
 */
#include "panels/commands/ClientCommand.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/refs/OnMainThread.h"
#include <algorithm>

std::string ClientCommand::Text() const
{
    // The first byte is the length, cut to what is there: a length of 10 in 4 bytes of data gives
    // 3 characters.
    return data.empty() ? std::string() : std::string(data.begin() + 1, data.begin() + 1 + std::min<size_t>(data[0], data.size() - 1));
}

// -- Commands that wait for their turn

namespace {

struct LaterCommand {
    // A number instead of a pointer, because the connection may end before the command's turn.
    uint32_t connection;
    FPHeader header;
    std::vector<uint8_t> data;
    void (*run)(ClientCommand& command);
};

}  // namespace

static void RunNow(std::unique_ptr<LaterCommand> later)
{
    const FPServerConnectionPtr connection = HeldFPConnection(later->connection);
    if (!connection) {
        DBG_REPORT(kDWarnInternal, "ServerProcessClientKQRequest: could not find connection.");
        return;
    }
    ClientCommand command{*connection, later->header, later->data};
    const MgErr err = CodeOf([&] { later->run(command); });
    // Reported after failures too, because the client's next command waits for this one to end.
    connection->CommandEnded(later->header.opCode, err);
}

static std::unique_ptr<LaterCommand> Later(const ClientCommand& command, void (*run)(ClientCommand& command))
{
    return std::make_unique<LaterCommand>(LaterCommand{command.connection.Number(), command.header, {command.data.begin(), command.data.end()}, run});
}

MgErr ClientCommand::RunLater(void (*run)(ClientCommand& command), Disturbs disturbs) const
{
    return CodeOf([&] { OrThrow(PostWork<RunNow>({.disturbs = disturbs}, Later(*this, run))); });
}

MgErr ClientCommand::RunAtRootLevel(void (*run)(ClientCommand& command)) const
{
    return CodeOf([&] { OrThrow(PostWork<RunNow, MustWaitForRootLoop>({}, Later(*this, run))); });
}
