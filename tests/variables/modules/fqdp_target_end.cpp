// Stands in for the module that takes variables from other machines. It passes its calls on to the program that loads it.
#include "hyx/StringBase.h"
#include "hyx/Vector.h"
#include <string>

extern "C" {

__attribute__((weak)) int32_t DeploymentCalled(const char* call);
static int32_t Tell(const std::string& call) { return DeploymentCalled ? DeploymentCalled(call.c_str()) : 0; }

int32_t CreateDeploymentTarget(const fq::hyx::Vector<fq::hyx::WString>& handlerFolders, const char16_t* configFile)
{
    std::string call = "create";
    for (const fq::hyx::WString& folder : handlerFolders)
        call += " " + std::string(fq::hyx::String(folder).view());
    return Tell(call + " " + fq::hyx::String(configFile).c_str());
}
void ReleaseDeploymentTarget() { (void)Tell("release"); }

}  // extern "C"
