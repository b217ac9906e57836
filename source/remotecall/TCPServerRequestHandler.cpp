/*
 * Takes a request from its reading to its answer. Handle reads it and then either runs it through
 * Execute at once or posts it; ExecutePosted runs a posted one only if the client is still there.
 * The unique_ptr passes from step to step, so a request is deleted where a step ends without
 * handing it on.
 */
#include "remotecall/TCPServerRequestHandler.h"
#include "components/PostWork.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryWatch.h"
#include "server/refs/OnMainThread.h"

void TCPServerRequestHandler::Handle(std::unique_ptr<TCPServerRequestHandler> request)
{
    const MemoryWatch memory;  // if memory was short, the request may have been read wrongly without an error
    const MgErr err = CodeOf([&] { request->InflateFromFlat(); });
    if (err || memory.WasShort())
        request->m_error = err ? err : kMemErr;
    // A posted request runs after the body has gone, so Body() gives null from here on. A request
    // with an error needn't be posted, since nothing of it is run.
    request->m_source.body = nullptr;
    if (request->m_error || request->CanExecuteImmediatelySelf())
        Execute(std::move(request));
    else
        Post(std::move(request));
}

void TCPServerRequestHandler::Execute(std::unique_ptr<TCPServerRequestHandler> request)
{
    if (request->m_error)
        return request->RespondWithError(request->WhyUnreadable());
    // Stays false if ExecuteSelf throws, so the request is then answered and deleted here.
    bool answersLater = false;
    if (const MgErr err = CodeOf([&] { answersLater = request->ExecuteSelf(); })) {
        request->SetError(err);
        request->RespondWithError(nullptr);
    } else if (answersLater) {
        (void)request.release();
    }
}

void TCPServerRequestHandler::ExecutePosted(std::unique_ptr<TCPServerRequestHandler> request)
{
    const auto connection = request->ResolveConnection();
    if (connection && connection->Context())  // the client is still connected, and its context still exists
        Execute(std::move(request));
}

void TCPServerRequestHandler::Post(std::unique_ptr<TCPServerRequestHandler> request)
{
    const MgErr err = request->m_loopKind == kOutermostLoop ? PostWork<ExecutePosted, MustWaitForRootLoop>({}, std::move(request))
                                                            : PostWork<ExecutePosted>({.loopKind = request->m_loopKind}, std::move(request));
    if (err) {
        request->SetError(err);
        request->RespondWithError(nullptr);
    }
}

std::shared_ptr<ServerConnection> TCPServerRequestHandler::ResolveConnection() const
{
    // The shared pointer keeps the connection alive while the caller uses it. One that exists but
    // has been closed counts as gone.
    auto found = m_source.connection.lock();
    if (found && found->IsOpen())
        return found;
    DBG_REPORT(kDPrintf, "TCPServerRequestHandler::ResolveConnection : couldn't resolve conn " << DbgFmtHex(m_source.cookie) << ": the client has gone");
    return nullptr;
}

void TCPServerRequestHandler::RespondWithError(OrNull<ConstPStr> errorText)
{
    const auto connection = ResolveConnection();
    if (connection && m_reply == kNoErrorReply)
        connection->EndSoon(m_error);
    else if (connection)
        (void)connection->SendErrorReply(TSMessage(m_reply), m_source.uniqueID, m_error, errorText);
}
