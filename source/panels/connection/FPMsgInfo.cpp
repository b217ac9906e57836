/*
 * Passes the duty to finish a waiting call from one message to the next, and ends the call with an
 * error if the last holder is destroyed.
 */
#include "panels/connection/FPMsgInfo.h"
#include "net/NetErrors.h"
#include "server/AsyncRef.h"
#include <memory>

FPMsgInfo::FPMsgInfo(FPMsgInfo&& other) noexcept
    : opCode(other.opCode), serverRef(other.serverRef), clientRef(other.clientRef), answers(other.answers), error(other.error), args(other.args),
      data(std::move(other.data)), transaction(std::move(other.transaction)), method(std::move(other.method)), methodTarget(other.methodTarget),
      reference(std::exchange(other.reference, nullptr))
{
}

FPMsgInfo::~FPMsgInfo()
{
    // A message that was moved from holds null here, so the call is finished and deleted once.
    if (const std::unique_ptr<AsyncRef> unanswered{reference})
        unanswered->Finish(kConnClosedErr, "", nullptr);
}
