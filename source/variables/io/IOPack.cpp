#include "variables/io/IOPack.h"
#include "core/DebugStream.h"
#include "variables/io/IOEngine.h"
#include <cstdlib>

namespace fq::variable {

constexpr char kNetwork[] = "Network";  // the pack whose attributes say what a variable is bound to

// Checks what the variable is bound to. Returns kNoErr for an item in the project, kFailureErr for an address, and kBadBoundAddressErr if
// the binding is missing.
static int32_t CheckBinding(const Variable& variable)
{
    if (!HasFeaturePackAttribute(variable, kNetwork, "ProjectBinding"))
        return kBadBoundAddressErr;
    const bool isItem = GetFeaturePackAttribute(variable, kNetwork, "ProjectBinding").value.equalsNoCase("True");
    if (GetFeaturePackAttribute(variable, kNetwork, isItem ? "ProjectPath" : "URL").value.empty())
        return kBadBoundAddressErr;
    return isItem ? kNoErr : kFailureErr;
}

static int32_t CheckChannel(const Variable& variable)
{
    const bool hasBoth = HasFeaturePackAttribute(variable, IndustrialFeaturePack::kName, "ChannelIndex") &&
                         HasFeaturePackAttribute(variable, IndustrialFeaturePack::kName, "IODirection");
    return hasBoth ? int32_t(kNoErr) : kNoChannelErr;
}

bool IndustrialFeaturePack::validateAttributes(const Variable& variable, int32_t& error) const
{
    enum { kUnset, kOfChannel, kOfItem };
    const long mode = std::atol(GetFeaturePackAttribute(variable, kName, "Mode").value.c_str());
    error = mode == kOfChannel ? CheckChannel(variable) : mode == kOfItem ? CheckBinding(variable) : int32_t(kFailureErr);
    if (mode != kUnset && mode != kOfChannel && mode != kOfItem)
        DBG_REPORT(kDWarn, "Invalid mode in IndustrialFeaturePack::validateAttributes().  Mode is " << int32_t(mode));
    return !error;
}

static const IO_URL* AsIO(const URL* url) { return dynamic_cast<const IO_URL*>(url); }

void IndustrialFeaturePack::resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText, std::string& leafClassName,
                                                          bool& isProxied, JQStatus& status) const
{
    if (const IO_URL* const io = AsIO(&url))
        dynamic::ResolveIOURL(*io, classNameOrAny, urlText, leafClassName, isProxied, status);
}

SmartPtr<dynamic::IObject> IndustrialFeaturePack::open(const URL* url, const std::string& className, const char*, JQStatus& status) const
{
    const IO_URL* const io = AsIO(url);
    return io ? dynamic::OpenIOObject(*io, className, status) : nullptr;
}

SmartPtr<dynamic::IEngine> IndustrialFeaturePack::openEngine(const URL* url, const std::string& classNameOrDefault, const char*,
                                                             JQStatus& status) const
{
    const IO_URL* const io = AsIO(url);
    if (!io || status.failed())
        return nullptr;
    if (io->segmentCount())
        DBG_REPORT(kDWarnInternal, "Why are we opening an Engine with a non-empty path?" << io->normalizedURLStr(false).c_str());
    const SmartPtr<dynamic::IOVariableEngine> engine(new dynamic::IOVariableEngine);
    return engine->init(io, classNameOrDefault.c_str(), status) ? SmartPtr<dynamic::IEngine>(engine.get()) : nullptr;
}

}  // namespace fq::variable
