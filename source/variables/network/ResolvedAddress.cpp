#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "instruments/TargetTagService.h"
#include "text/strings/StringUtils.h"
#include "variables/network/Connection.h"
#include <algorithm>

namespace fq::variable {

// Resolves the machine with which the name begins, as in \\Rig\Tank\Level. A "." stands for the machine of the unit itself.
static MgErr ResolveMachineOfPath(JQContext* context, const std::string& path, std::string* resolved)
{
    constexpr size_t kMachineBegin = 2;
    const size_t end = std::min(path.find('\\', kMachineBegin), path.size());
    const std::string machine = path.substr(kMachineBegin, end - kMachineBegin);
    if (machine == ".") {
        *resolved = path;
        return kNoErr;
    }
    const AutoDSHandle<LStrHandle> alias(OrThrow(NewLStrFromStdString(machine)));
    AutoDSHandle<LStrHandle> address;
    const MgErr err = ResolveMachineAlias(context, alias, address.Slot());
    const std::string host = StdStringFromLStr(address);
    if (err || host.find('\\') != host.npos)  // a backslash would begin another step
        return err ? err : kArgErr;
    *resolved = path.substr(0, kMachineBegin) + host + path.substr(end);
    return kNoErr;
}

ResolvedAddress ResolveVariableAddress(OrNull<JQContext*> context, const std::string& variablePath, OrNull<LStrHandle> configured)
{
    std::string address;
    return ResolveMachineOfPath(context, variablePath, &address) ? ResolvedAddress{StdStringFromLStr(configured), true} : ResolvedAddress{address};
}

}  // namespace fq::variable
