/*
 * Writes two records for a shared variable, which share a beginning: a kind code, the qualified
 * name and an empty path. The unit's record goes on with an id, the variable's type, the type of
 * its configuration, and the configuration itself as raw data. That data must match its type field
 * by field, so the two are changed together. An empty address means that the variable isn't on the
 * network, which decides the layout of both.
 */
#include "unitfile/VariableRecords.h"
#include "core/digests/Digest.h"
#include "text/strings/LString.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/texts/TDString.h"

// The ids of the interfaces that serve each kind of variable: without and with a network address.
constexpr const char* kServedBy[][2] = {
    {"{6F4D119C-CAB7-415A-A879-AFA62CFCD56D}", "{A042DD0E-A89E-4630-9BDE-FFF8596DAC40}"},
    {"", "{3B7321DC-0962-48D3-A3EB-19D6BE8017C6}"},
    {"{D6FE0098-E9E9-421E-96DB-CEAC6EE60D8E}", ""},
    {"{C3865357-2C96-49FC-AE43-C267E63476D9}", "{EAE6F5FE-8E7C-483B-8F9C-5C16D103A4B3}"},
};
constexpr char kMachine[] = "Rig";

TDR VariableConfigTD(const UnitVariable& variable)
{
    const bool onNetwork = !variable.address.empty();
    // The only configuration that is a bare boolean instead of a cluster; its data is the single
    // WriteBool below.
    if (variable.kind == UnitVariable::kValue && !onNetwork)
        return GetBoolTD();
    TDWCluster config(nullptr);
    config << (onNetwork ? GetStringTD() : GetBoolTD()) << GetiL();
    if (variable.kind == UnitVariable::kChannel)
        config << GetuW() << GetuB() << GetuB();
    if (variable.kind == UnitVariable::kFifo && onNetwork)
        config << GetiL() << GetiL() << GetBoolTD();
    // A FIFO on the network now has a string, three integers, a boolean and two integers; off it,
    // a boolean and three integers. One more integer follows for both.
    if (variable.kind != UnitVariable::kValue)
        config << GetiL() << GetiL();
    config << GetiL();
    return TDRCluster(config);
}

// Returns an id for the variable, which is the same in all units that use it.
static std::string IdOf(const UnitVariable& variable)
{
    constexpr char kBelowTheUnit[] = "{5CB8BAE8-306F-43BA-887E-AB6689A98468}";
    // Library and name don't enter this id, so all relative variables share it.
    if (variable.isRelative)
        return kBelowTheUnit;
    // The colon keeps "ab" + "c" apart from "a" + "bc".
    const std::string name = variable.library + ':' + variable.name;
    MD5Digest digest;
    ComputeScrambledMD5(&digest, name.data(), name.size());
    uint8_t bytes[16];
    UnscrambleDigestTo(&digest, bytes);
    std::string text = "{";
    for (int i = 0; i < 16; i++) {
        char digits[3];
        std::snprintf(digits, sizeof digits, "%02X", bytes[i]);
        // Dashes before bytes 4, 6, 8 and 10 group the digits 8-4-4-4-12. With the braces, the
        // text always has 38 characters.
        text += std::string(i == 4 || i == 6 || i == 8 || i == 10 ? "-" : "") + digits;
    }
    return text + "}";
}

static void Begin(JQDataWriter& writer, QuadChar kind, const UnitVariable& variable)
{
    constexpr int16_t kRecordFollows = 2;
    QualifiedName name(kMachine);
    writer.SetError(name.InsertPart(variable.library, 1));
    writer.SetError(name.InsertPart(variable.name, 2));
    writer.WriteI16(kRecordFollows);
    writer.Write4Char(kind);
    // The two fields above take 2 + 4 bytes, so the name needs padding before it.
    writer.Align(4);
    writer.SetError(name.Flatten(&writer));
    writer.Align(2);
    PathRef none;
    writer.WritePath(&none);
    writer.WriteU32(0);  // the name isn't shortened
}

void WriteVariableOfUnit(JQDataWriter& writer, const UnitVariable& variable)
{
    const bool onNetwork = !variable.address.empty();
    Begin(writer, variable.isRelative ? MakeQuadChar("KQVl") : MakeQuadChar("KQVr"), variable);
    // The row of kServedBy is the kind, so its rows must keep the order of that enumeration; the
    // column is 0 or 1 for onNetwork.
    for (const std::string& text : {std::string(), std::string(), IdOf(variable), std::string(kServedBy[variable.kind][onNetwork])})
        writer.WriteLStrFromNarrow(text);
    writer.WriteTD(variable.type.td);
    writer.WriteTD(VariableConfigTD(variable));
    if (onNetwork)
        writer.WriteLStrFromNarrow(variable.address);
    else
        writer.WriteBool(0);  // no time stamps
    if (variable.kind != UnitVariable::kValue) {
        // Bytes of the fields between the first one and the sizes. For a channel: 4 + 2 + 1 + 1 =
        // 8; for a FIFO on the network: three integers and a boolean, 13.
        const uint32_t unused = variable.kind == UnitVariable::kChannel ? 4 + 4 : onNetwork ? 4 + 4 + 4 + 1 : 4;
        writer.WriteZeros(unused);
        // Fills the last three integers of the configuration: 4, 1, 1 for a FIFO, otherwise 1, 1,
        // 1.
        for (const int32_t size : {variable.kind == UnitVariable::kFifo ? 4 : 1, 1, 1})
            writer.WriteI32(size);
    } else if (onNetwork) {
        writer.WriteI32(-1);
        writer.WriteI32(1);
    }
    writer.WriteU32(0);  // no texts
}

void WriteVariableOfDataSpace(JQDataWriter& writer, const UnitVariable& variable, int32_t place)
{
    constexpr uint32_t kNotChecked = 2;
    Begin(writer, variable.isRelative ? MakeQuadChar("DSVl") : MakeQuadChar("DSVr"), variable);
    writer.WriteTD(GetVoidTD());
    writer.WriteU32(kNotChecked);
    writer.WriteU16(1);  // version 1.0.0.0 of its library
    // The first 6 bytes are the three zeros that complete the version.
    writer.WriteZeros(6 + 12);
    writer.WriteU32(1);
    writer.WriteI32(place);
}
