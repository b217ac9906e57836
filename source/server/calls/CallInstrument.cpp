#include "context/JQContext.h"
#include "core/Guarded.h"
#include "server/calls/CallKQ.h"
#include "server/refs/KQRef.h"
#include "types/flat/FlatReader.h"
#include <cstdarg>

static std::vector<CallKQArg> ReadArgs(int32_t count, va_list args)
{
    constexpr uint32_t kFlatVersion = 0x10008000;
    std::vector<CallKQArg> list;
    for (int32_t i = 0; i < count; i++) {
        const ConstPStr name = va_arg(args, ConstPStr);
        const int16_t* const type = va_arg(args, const int16_t*);
        list.push_back({name, TDIterReadWrite::UnflattenTD(type, gEditorJQContext, kFlatVersion), va_arg(args, void*)});
    }
    return list;
}

MgErr CallInstrument(ConstPath path, int32_t, int32_t nIn, int32_t nOut, ...)
{
    if (nIn < 0 || nOut < 0 || !gEditorJQContext)
        return kArgErr;
    va_list args;
    va_start(args, nOut);
    const MgErr err = CodeOf([&] {
        const std::vector<CallKQArg> list = ReadArgs(nIn + nOut, args);
        return CallInstrumentInApp(gEditorJQContext->GetImportedHandle(), path, MakeKQCallParams(nIn, nOut, list.data()));
    });
    va_end(args);
    return err;
}
