// Sends one question to a service locator and reads the answer, in HTTP/1.0.
#pragma once
#include "net/ServiceLocator.h"
#include <functional>

// Replaces all characters but ASCII letters, digits and "-_.!~*'()" by % and two hexadecimal digits.
std::string EscapeForURI(std::string_view text);

// Gives the part of a good reply that follows the headers. The error codes are described in ServiceLocator.h.
[[nodiscard]] MgErr BodyOfReply(std::string_view reply, std::string_view* body);
[[nodiscard]] MgErr PortInBody(std::string_view body, uint16_t* port);  // 0 if it names no port

using RequestDone = std::function<void(MgErr err, std::string_view body)>;
using RequestIsWanted = std::function<bool()>;
// Sends a request; its path and query must be escaped already. `done` gets the body of the reply on the thread that
// ends the exchange, and is called even if memory is short. isWanted works as in LocatorDone.
void SendLocatorRequest(uint32_t ip, const std::string& pathAndQuery, uint32_t timeoutMs, bool ignoreReply, RequestDone done,
                        OrNull<RequestIsWanted> isWanted = nullptr);
