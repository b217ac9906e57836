/*
 * Looks up the decoded host of an address among the machine aliases and rebuilds the address
 * around the result.
 */
#include "variables/addresses/MachineNames.h"
#include "core/memory/AutoDeletor.h"
#include "hyx/jq/LStrText.h"
#include "net/MachineAliases.h"

namespace fq::variable {

std::unique_ptr<URL> ResolveURLMachineAlias(const URL& url, JQStatus& status)
{
    if (status.failed())
        return nullptr;
    const hyx::WString host = url.hostText();
    AutoDSHandle<LStrHandle> address;
    if (host.empty() || !FindMachineAddress(host, address.Slot()))
        return url.clone();
    // The new text is parsed again, so this too can return null.
    return url.cloneWithNewHost(hyx::jq::WideStringFromLStr(address), status);
}

}  // namespace fq::variable
