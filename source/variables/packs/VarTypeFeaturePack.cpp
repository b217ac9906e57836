#include "variables/packs/FeaturePack.h"

namespace fq::variable {

void VarTypeFeaturePackBase::resolveURLAndGetLeafClassName(const URL& url, const std::string& classNameOrAny, std::string& urlText,
                                                           std::string& leafClassName, bool& flag, JQStatus& status) const
{
    if (status.failed())
        return;
    urlText = url.normalizedURLStr(false);
    leafClassName = classNameOrAny;
    flag = false;
}

}  // namespace fq::variable
