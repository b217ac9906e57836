// References inside values have the peer's numbers. They are replaced by references of this engine before programs see them.
#pragma once
#include "components/Forward.h"
#include "types/kinds/RefVisitor.h"

class ClientConnection;
class ProxyApp;

// Returns the function that converts the references in an answer from this connection. `owner` is the stand-in of the unit that was
// asked, or null. References that are refused become 0, because the peer's number could mean something else here.
RefVisitor ProxifyObjRefs(ProxyApp& app, ClientConnection& connection, OrNull<Gexon*> owner);
