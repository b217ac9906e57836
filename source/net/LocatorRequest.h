// One question to a service locator and its answer, in HTTP/1.0.
#pragma once
#include "net/ServiceLocator.h"
#include <functional>

// Everything but ASCII letters, digits and "-_.!~*'()" as % and two hexadecimal digits.
std::string EscapeForURI(std::string_view text);

// Behind the headers of a good reply. The error codes are those of ServiceLocator.h.
[[nodiscard]] MgErr BodyOfReply(std::string_view reply, std::string_view* body);
[[nodiscard]] MgErr PortInBody(std::string_view body, uint16_t* port);  // 0 without one

// The path and query are escaped already. done gets the body, on the thread that ends the exchange, also without memory. isWanted is as
// in LocatorDone.
using RequestDone = std::function<void(MgErr err, std::string_view body)>;
using RequestIsWanted = std::function<bool()>;
void SendLocatorRequest(uint32_t ip, const std::string& pathAndQuery, uint32_t timeoutMs, bool ignoreReply, RequestDone done,
                        OrNull<RequestIsWanted> isWanted = nullptr);
