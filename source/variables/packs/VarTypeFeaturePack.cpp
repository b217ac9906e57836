#include "variables/packs/FeaturePack.h"

namespace fq::variable {

void VarTypeFeaturePackBase::resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText,
                                                           std::string& leafClassName, bool& isProxied, JQStatus& status) const
{
    if (status.failed())
        return;
    urlText = url.normalizedURLStr(false);
    leafClassName = classNameOrAny;
    isProxied = false;
}

}  // namespace fq::variable
