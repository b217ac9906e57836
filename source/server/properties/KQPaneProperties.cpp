// The connector pane of a unit as clients see it.
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/MemoryManager.h"
#include "server/properties/KQPropertyTable.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/saved/TDFlatten.h"
#include "types/core/TypeTransforms.h"
#include "types/core/variants/JQDataOptions.h"
#include "types/flat/FlatReader.h"
#include "types/flat/FlatWriter.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include <zlib.h>

namespace {

// Has the layout of GetConPaneDataTD.
struct ConPaneTerminal {
    TerminalFlags flags;
    UHandle type;
    LStrHandle name;
};
struct ConPaneTerminals {
    int32_t count;
    ConPaneTerminal terminals[1];
};
struct ConPaneData {
    uint16_t pattern;
    uint16_t orientation;
    int32_t flags;
    ConPaneTerminals** terminals;
};

}  // namespace

std::vector<int16_t> FlatWords(const TDR& type)
{
    std::vector<int16_t> words(TDIterReadWrite::FlatTDSize(type) / sizeof(int16_t));
    if (!words.empty() && !TDIterReadWrite::FlattenTDInto(words.data(), type))
        throw JQExcept(kFailureErr, nullptr, _fileName_, __LINE__);
    return words;
}

TDR TypeOfWords(OrNull<const UHandle> flatWords, OrNull<JQContext*> context)
{
    if (!flatWords)
        return TDR();
    const FlatTD flat(*flatWords + sizeof(int32_t), uint32_t(*reinterpret_cast<const int32_t*>(*flatWords)) * sizeof(int16_t));
    return TDIterReadWrite::UnflattenTD(flat, context, gJQAPIVersion);
}

void PutConPaneData(const TDR& pane, void* conPaneData)
{
    constexpr uint16_t kFirstPattern = 4800;
    const TDRFunction function(pane);
    const uint32_t count = function.NumTerminals();
    ConPaneData& out = *static_cast<ConPaneData*>(conPaneData);
    out.pattern = uint16_t(kFirstPattern + (function.GetConPanePattern() >> 3));
    out.orientation = function.GetConPanePattern() & 3;
    out.flags = function.GetFunctionFlags() | kTCFunction;
    const TDR element = TDRArrayBase(TDRCluster(GetConPaneDataTD()).GetEltTD(3)).GetEltTD();
    OrThrow(Set1DArraySizeFromTDR(element, reinterpret_cast<UHandle*>(&out.terminals), count));
    if (!count) {
        DBG_REPORT(kDWarn, "GetConPaneDataFromCPTM: Zero or Negative Param Type Descriptor.");
        throw JQExcept(kFailureErr, nullptr, _fileName_, __LINE__);
    }
    for (uint32_t i = 0; i < count; i++) {
        ConPaneTerminal& terminal = (*out.terminals)->terminals[i];
        const TDR type = function.GetEltTD(i);
        TDR plain;
        RemoveTypeDefs(type, &plain);
        terminal.flags = function.GetTerminalFlags(i);
        ValueCell(&terminal.type).PutWords(FlatWords(plain));
        ValueCell(&terminal.name).PutText(type.GetName());
    }
}

static uint32_t Checksum(const void* data, size_t size) { return uint32_t(crc32(crc32(0, nullptr, 0), static_cast<const Bytef*>(data), uInt(size))); }

static MgErr ComputeCRC(const TDR& type, uint32_t* crc, bool oldForm)
{
    constexpr uint32_t kOldVersion = 0x07008000, kVersion = 0x08008000;
    if (oldForm) {
        const AutoDSPtr<int16_t*> flat(TDIterReadWrite::FlattenTD(type, kOldVersion));
        if (!flat)
            return kMemErr;
        *crc = Checksum(flat.Get(), TDIterReadWrite::FlatTDSize(type, kOldVersion));
        return kNoErr;
    }
    AutoDSHandle<UHandle> flat;
    JQDataOptions options(kVersion);
    const MgErr err = FlattenSingleTD(&options, type, flat.Slot(), nullptr);
    if (!err)
        *crc = Checksum(*flat.Get(), DSGetHandleSize(flat.Get()));
    return err;
}

MgErr ComputeTDCRC(const TDR& type, uint32_t* crc, bool oldForm)
{
    return CodeOf([&] {
        TDW normal = type.CloneOrCheckOut();
        NormalizeTDW(normal);
        return ComputeCRC(normal.CheckIn(), crc, oldForm);
    });
}

bool IsKeptInMemory(const Gexon* unit) { return unit->GetOriginal()->m_clientRefs.keepIt; }

void KeepInMemory(Gexon* unit, bool keeps)
{
    Gexon* const original = unit->GetOriginal();
    if (std::exchange(original->m_clientRefs.keepIt, keeps) != keeps)
        original->SetPurgeability(!keeps);
}
