#include "server/properties/AppProperties.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/properties/AppPropertyTable.h"
#include "server/properties/Answers.h"
#include <algorithm>

// What reading gives where no table has a reader; 0 leaves the value as it is.
static constexpr Answer kReadAnswers[] = {
    {9, 24, kNotInThisSystemErr}, {29, 29, kNotInThisSystemErr}, {31, 31, kNotInThisSystemErr}, {33, 33, kNotInThisSystemErr},
    {36, 38, kNotInThisSystemErr}, {41, 45, kNotInThisSystemErr}, {54, 54, kNotInThisSystemErr}, {62, 62, kNoErr}, {68, 68, kNotInThisSystemErr},
    {70, 75, kNotInThisSystemErr}, {80, 80, kNotInThisSystemErr}, {85, 85, kNotInThisSystemErr}, {91, 91, kNotInThisSystemErr},
    {100, 102, kNotInThisSystemErr}, {105, 105, kNoErr}, {110, 120, kNotInThisSystemErr}, {124, 128, kNotInThisSystemErr},
    {129, 130, kNoErr}, {132, 132, kNotSupportedErr}, {133, 133, kNoErr}, {134, 135, kNotSupportedErr},
    {136, 136, kNoErr}, {137, 137, kNotSupportedErr}, {142, 142, kNotSupportedErr}, {146, 146, kNoErr}, {147, 147, kNotInThisSystemErr},
    {155, 169, kNotInThisSystemErr}, {171, 171, kNotInThisSystemErr}, {173, 173, kNotInThisSystemErr},
    {177, 178, kNotInThisSystemErr}, {185, 185, kNotInThisSystemErr}, {190, 191, kNotInThisSystemErr}, {198, 198, kNotInThisSystemErr},
    {202, 202, kNotInThisSystemErr}, {218, 218, kNotInThisSystemErr}, {221, 221, kNotInThisSystemErr}, {224, 224, kNotInThisSystemErr},
    {227, 228, kNotInThisSystemErr}, {231, 233, kNotInThisSystemErr}, {236, 237, kNotInThisSystemErr}, {238, 238, kNoErr},
    {239, 244, kNotInThisSystemErr},
};

static constexpr Answer kWriteAnswers[] = {
    {1, 1, kNotInThisSystemErr}, {9, 24, kNotInThisSystemErr}, {31, 31, kNotInThisSystemErr}, {36, 38, kNotInThisSystemErr},
    {41, 45, kNotInThisSystemErr}, {54, 54, kNotInThisSystemErr}, {72, 74, kNotInThisSystemErr}, {91, 91, kNotInThisSystemErr},
    {100, 100, kNotInThisSystemErr}, {102, 102, kNotInThisSystemErr}, {110, 120, kNotInThisSystemErr}, {133, 133, kNoErr},
    {137, 137, kNotSupportedErr}, {147, 147, kNotInThisSystemErr}, {155, 156, kNotInThisSystemErr}, {158, 158, kReadOnlyPropertyErr},
    {159, 159, kNotInThisSystemErr}, {160, 160, kReadOnlyPropertyErr}, {162, 162, kNotInThisSystemErr}, {163, 163, kReadOnlyPropertyErr},
    {165, 165, kReadOnlyPropertyErr}, {166, 169, kNotInThisSystemErr}, {171, 171, kNotInThisSystemErr}, {173, 173, kReadOnlyPropertyErr},
    {175, 175, kNotInThisSystemErr}, {179, 180, kReadOnlyPropertyErr}, {184, 184, kReadOnlyPropertyErr}, {193, 194, kNotInThisSystemErr},
    {202, 202, kNotInThisSystemErr}, {217, 218, kNotInThisSystemErr}, {220, 221, kReadOnlyPropertyErr}, {227, 228, kNotInThisSystemErr},
    {230, 231, kNotInThisSystemErr}, {237, 237, kNotInThisSystemErr}, {239, 239, kNotInThisSystemErr}, {241, 241, kNotInThisSystemErr},
    {243, 244, kNotInThisSystemErr},
};
static_assert(AreInOrder(kReadAnswers) && AreInOrder(kWriteAnswers));

static const AppProperty* FindProperty(uint32_t id)
{
    for (const auto& table : {AppInfoProperties(), AppSettingProperties(), AppNetworkProperties()})
        if (const auto found = std::ranges::lower_bound(table, id, {}, &AppProperty::id); found != table.end() && found->id == id)
            return &*found;
    return nullptr;
}

MgErr AppGetAttribute(ThisApp& app, uint32_t id, void* data)
{
    const AppProperty* const property = FindProperty(id);
    if (property && property->read)
        return CodeOf([&] { property->read(app, ValueCell(data)); });
    const MgErr err = AnswerFor(kReadAnswers, id, kUnknownPropertyErr);
    if (err == kUnknownPropertyErr)
        DBG_REPORT(kDPrintf, "AppGetAttribute: bad selector: " << id);
    return err;
}

MgErr AppSetAttribute(ThisApp& app, uint32_t id, void* data, JQObjParamRec* entry, PropAsyncRefBase** async)
{
    if (id == kWebServerStatusProperty)
        return CodeOf([&] { return SetWebServerStatus(app, ValueCell(data).IsTrue(), entry, async); });
    const AppProperty* const property = FindProperty(id);
    if (property && property->write)
        return CodeOf([&] { property->write(app, ValueCell(data)); });
    const MgErr err = AnswerFor(kWriteAnswers, id, kUnknownPropertyErr);
    if (err == kUnknownPropertyErr)
        DBG_REPORT(kDPrintf, "AppSetAttribute: bad selector: " << id);
    return err;
}
