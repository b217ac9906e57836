/*
 * Opens references by path or by name for the application that appRef stands for. Both functions
 * set up a CallFrame, resolve the application and ask it through the frame for a record. The
 * client gets the number of that record, or 0 with any error.
 */
#include "server/CallFrame.h"
#include "server/refs/Opening.h"
#include "types/core/descriptors/QualifiedName.h"

MgErr KQRefGetByPath(uint32_t appRef, ConstPath path, KQRefRequest request, uint32_t* ref, OrNull<GetKQAsyncRef**> async)
{
    const CallFrame frame(request.errorText, async);
    *ref = 0;
    AppRefCore* const app = ResolveJQAppRef(appRef);
    if (!app)
        return kBadAppRefErr;
    KQRef* record = nullptr;
    GetKQAsyncRef** const later = frame.MayWait() ? async : nullptr;
    const MgErr err = frame.Ask(app, [&] {
        return CodeOf([&] { return app->GetRefByPath(appRef, path, request, &record, later); });
    });
    if (IsRealError(err))
        AddRefText(request.errorText, err == kNotFoundErr ? kNoKQFileText : kKQNotUsableText, path);
    *ref = err ? 0 : record->selfRef;
    return err;
}

MgErr KQRefGetByName(uint32_t appRef, const QualifiedName& name, KQRefRequest request, uint32_t* ref, OrNull<GetKQAsyncRef**> async)
{
    const CallFrame frame(request.errorText, async);
    *ref = 0;
    AppRefCore* const app = ResolveJQAppRef(appRef);
    if (!app)
        return kBadAppRefErr;
    if (!name.GetNumParts())
        return kArgErr;
    KQRef* record = nullptr;
    std::string text;
    const MgErr err = frame.Ask(app, [&] {
        return CodeOf([&] { return app->GetRefByName(appRef, name, request, &record, async); });
    });
    // ToString returns an error code, so a text is only added if the name could be written out and
    // isn't empty.
    if (IsRealError(err) && !name.ToString(text) && !text.empty())
        AddRefText(request.errorText, err == kNotInMemoryErr ? kNoKQOfThatNameText : kNameNotUsableText, text);
    *ref = err ? 0 : record->selfRef;
    return err;
}
