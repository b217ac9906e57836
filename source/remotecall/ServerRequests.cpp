// Which request each message makes.
#include "remotecall/TCPServerRequestHandler.h"

std::unique_ptr<TCPServerRequestHandler> NewServerRequest(TSMessage, const ServerRequestSource&) { return nullptr; }
