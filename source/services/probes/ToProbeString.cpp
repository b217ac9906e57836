/*
 * Turns a datum into text with the registered printer, for C++ callers and, through
 * GetToProbeString, for the code of probes. Both paths meet in Print, which looks up the printer
 * on each call and sets a global conversion context while it works. MakeProbeString replaces a
 * failure by a fixed text, whereas GetToProbeString returns the error.
 */
#include "services/probes/ToProbeString.h"
#include "core/JQExcept.h"
#include "core/MGAppInterface.h"
#include "core/Temporarily.h"
#include "core/memory/MemoryManager.h"
#include "data/print/TDPrint.h"
#include "exec/dataspace/DataSpace.h"
#include "files/resources/ResourceManager.h"
#include "services/probes/SmartProbes.h"
#include "text/strings/LString.h"
#include "types/core/DSTM.h"
#include "types/core/TDHooks.h"
#include "units/Gexon.h"

static constexpr uint32_t kLongestText = 4096;

// Refnums are looked up in the probed unit's application.
static MgErr Print(const TDR& type, const void* data, OrNull<const Gexon*> probed, std::string* text)
{
    const TDP::TDPrint* const printer = TDP::TDPrint::GetSingletonInstance();
    if (!printer)
        return kFailureErr;
    // Lasts until the function returns, so the conversion must stay in this scope.
    const Temporarily context(&gCopyDataConvertSourceContextForProbe, probed ? probed->GetContext() : nullptr);
    return CodeOf([&] { return printer->ConvertToString(type, data, text, kLongestText); });
}

std::string MakeProbeString(const TDR& type, const void* data, OrNull<const Gexon*> probed)
{
    std::string text;
    return Print(type, data, probed, &text) ? "Error Creating String" : text;
}

static std::string TextForOtherUnits()
{
    constexpr int32_t kOnlyInProbes = 100;
    std::string text;
    return gMGApp && !RGetStringToStdString(gMGApp->GetJQRsrcFileRefNum(), &text, kOnlyInProbes) ? text : std::string();
}

MgErr GetToProbeString(const Gexon* unit, const DSTM* types, int32_t typeIndex, const void* data, Bool32 print,
                       LStrHandle* text)
{
    // This test precedes that of `print`, so other units get the explanation and the error even if
    // they pass 0.
    if (!IsSmartProbe(unit)) {
        const std::string answer = TextForOtherUnits();
        const MgErr err = SetLStrHandleText(text, answer.data(), int32_t(answer.size()));
        return err ? err : kWrongKQKindErr;
    }
    if (!print)
        return kNoErr;
    // With 3 entries, indexes 0 to 2 pass.
    if (!types || !data || typeIndex < 0 || uint32_t(typeIndex) >= types->GetSize())
        return kArgErr;
    std::string printed;
    const DataSpace* const probed = unit->m_probe.dataSpace;
    const MgErr err = Print(types->GetTME(typeIndex).GetTD(), data, probed->Header()->unit, &printed);
    // After a failed conversion the caller's text keeps its old content.
    return err ? err : SetLStrHandleText(text, printed.data(), int32_t(printed.size()));
}
