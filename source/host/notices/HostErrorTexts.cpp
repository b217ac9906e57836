#include "host/notices/HostErrorTexts.h"
#include "context/JQContext.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "data/space/FlatBuffer.h"
#include "data/space/TempDatum.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataVersion.h"

struct CodeArray {
    int32_t count;
    struct {
        int32_t code;
        LStrHandle text;
    } elements[1];
};

static std::vector<HostErrorText> TextsOf(OrNull<CodeArray**> codes)
{
    std::vector<HostErrorText> texts;
    for (int32_t i = 0; codes && i < (*codes)->count; i++) {
        const auto& [code, text] = (*codes)->elements[i];
        texts.push_back({code, {reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))}});
    }
    return texts;
}

MgErr LoadErrorCodesFromData(LStrHandle flatErrorTexts)
{
    if (!flatErrorTexts) {
        DBG_REPORT(kDWarn, "errorCodeData cannot be NULL");
        return kArgErr;
    }
    return CodeOf([&]() -> MgErr {
        TempDatum received;
        received.Init(GetECArrayTD());
        if (!received.GetData())
            return kMemErr;
        MgErr err = kNoErr;
        (void)UnflattenDataFromBuffer(LHStrBuf(flatErrorTexts), LHStrLen(flatErrorTexts), GetECArrayTD(), received.GetData(), gMyComputerJQContext, &err,
                                      gJQAPIVersion, GetNonSwappingEndianizer(), 0);
        return err ? err : SetHostErrorTexts(TextsOf(*static_cast<CodeArray***>(received.GetData())));
    });
}
