#include "app/interfaces/JQMGUIAppInterface.h"
#include "components/IRTProtocol.h"
#include "core/ServiceRegistry.h"
#include <cstdio>

JQMGUIAppInterface* JQMGUIAppInterfaceGet() { return GetModularizationInterface<JQMGUIAppInterface>(); }

void JQMGUIAppInterface::EJQLogUnloadingLib(void* library)
{
    char text[32];
    std::snprintf(text, sizeof text, "Unloading Handle=%lx", reinterpret_cast<unsigned long>(library));
    Component<IRTProtocol>::Get().EJQLog(2, 3, text);
}
