// The references that come inside values are numbers of the peer's. Programs here get references of this engine in their place.
#pragma once
#include "components/Forward.h"
#include "types/kinds/RefVisitor.h"

class ClientConnection;
class ProxyApp;

// For an answer that this connection has brought. The owner is the stand-in of the unit that was asked; null: none was. What is refused
// becomes 0: here the peer's number may name something else.
RefVisitor ProxifyObjRefs(ProxyApp& app, ClientConnection& connection, OrNull<Gexon*> owner);
