/*
 * Finds the registered user-interface object and passes its log call on to the global function.
 */
#include "app/interfaces/JQMGUIAppInterface.h"
#include "core/ServiceRegistry.h"
#include "host/notices/TargetErrorLog.h"

JQMGUIAppInterface* JQMGUIAppInterfaceGet() { return GetModularizationInterface<JQMGUIAppInterface>(); }

// Without the leading :: the method would call itself without end.
void JQMGUIAppInterface::EJQLogUnloadingLib(void* library) { (void)::EJQLogUnloadingLib(library); }
