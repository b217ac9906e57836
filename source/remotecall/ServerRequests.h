// Makes requests of each kind. These functions may throw std::bad_alloc.
#pragma once
#include "remotecall/TCPServerRequestHandler.h"

enum class Addressee;
using RequestPtr = std::unique_ptr<TCPServerRequestHandler>;

RequestPtr NewPropertyRequest(const ServerRequestSource& source, TSMessage reply, Addressee to);
RequestPtr NewMethodRequest(const ServerRequestSource& source, TSMessage reply, Addressee to);
RequestPtr NewGetKQRefRequest(const ServerRequestSource& source);
RequestPtr NewCallKQRefRequest(const ServerRequestSource& source);
RequestPtr NewResetDownRequest(const ServerRequestSource& source);
RequestPtr NewRefusedRequest(const ServerRequestSource& source, TSMessage reply);  // for requests that this engine doesn't support
