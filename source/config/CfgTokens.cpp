/*
 * Turns the number of a setting into the name under which it is stored. A name in the resource
 * file wins over the table here, and a number that neither knows still gets a usable name made
 * from the number itself. So the result is never empty, and the same number gives the same name as
 * long as the resource file and the table don't change.
 */
#include "config/CfgTokens.h"
#include "core/MGAppInterface.h"
#include "files/resources/ResourceManager.h"
#include <algorithm>
#include <iterator>

// One entry of the table below: the number that the engine's code uses, and the name that stands
// in settings files.
struct NumberedToken {
    int32_t number;
    const char* name;
};
// In the order of their numbers. A name must never change: installed targets have it in their settings.
static constexpr NumberedToken kNumberedTokens[] = {
    {1, "tmpdir"},
    {2, "workingDir"},
    {3, "KQSearchPath"},
    {139, "ParallelExecutions"},
    {178, "server.tcp.enabled"},
    {179, "server.tcp.port"},
    {180, "server.tcp.paranoid"},
    {181, "server.tcp.access"},
    {182, "server.kq.access"},
    {183, "server.kq.callsEnabled"},
    {184, "server.kq.propertiesEnabled"},
    {185, "server.app.propertiesEnabled"},
    {186, "server.control.propertiesEnabled"},
    {192, "visa.autoClose"},
    {194, "server.log.verbose"},
    {195, "server.log.enabled"},
    {196, "server.log.path"},
    {208, "WebServer.Enabled"},
    {209, "WebServer.TcpAccess"},
    {210, "WebServer.KqAccess"},
    {211, "WebServer.ImageFormat"},
    {233, "RTTarget.TcpAccess"},
    {235, "RTTarget.ApplicationPath"},
    {236, "RTTarget.LaunchAppAtBoot"},
    {237, "RTTarget.ApplicationFolder"},
    {240, "RTTarget.MeasureCPULoad"},
    {269, "RemotePanel.NetLoadInterval"},
    {270, "RemotePanel.NetLoadItems"},
    {271, "RemotePanel.ControlTime"},
    {277, "pdaDir"},
    {283, "NetworkStream.WriteTimeout"},
    {286, "RemotePanel.StallLimit"},
    {287, "RemotePanel.QueueLimit"},
    {329, "server.tcp.pingDelay"},
    {330, "server.tcp.pingTimeout"},
    {338, "rviDir"},
    {339, "examplesDir"},
    {341, "useLocaleDecimalPt"},
    {357, "DefaultDataFileLocation"},
    {395, "userLibDir"},
    {444, "DebugServerAccess"},
    {445, "RemotePanel.PingInterval"},
    {446, "RemotePanel.InactivityLimit"},
    {447, "RemotePanel.CheckInactivity"},
    {458, "codeGenDir"},
    {474, "server.tcp.serviceName"},
    {508, "ScriptServer.StartDelay"},
    {562, "NetworkStream.AcknowledgeInterval"},
};
// CfgToken searches the table by halving, which finds entries only if they are sorted. A new entry
// in the wrong place therefore stops the build.
static_assert(std::ranges::is_sorted(kNumberedTokens, {}, &NumberedToken::number));

std::string CfgToken(SettingNumber number)
{
    constexpr int32_t kNames = 11400;
    std::string name;
    // Without gMGApp there is no resource file to ask. A failed read or an empty string there
    // falls through to the table.
    if (gMGApp && !RGetIndStringToStdString(gMGApp->GetJQRsrcFileRefNum(), &name, kNames, number) && !name.empty())
        return name;
    // lower_bound gives the first entry whose number isn't smaller, which may be another one or
    // the end. For 179 it is "server.tcp.port"; for 4 it is the entry of 139, which doesn't match,
    // so the result is "token4".
    const auto own = std::ranges::lower_bound(kNumberedTokens, number, {}, &NumberedToken::number);
    return own != std::end(kNumberedTokens) && own->number == number ? own->name : "token" + std::to_string(number);
}
