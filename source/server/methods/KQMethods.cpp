#include "server/methods/KQMethods.h"
#include "core/DebugStream.h"
#include "server/CallFrame.h"
#include "server/members/ServedKQ.h"
#include "server/methods/KQMethodTable.h"
#include "server/properties/Answers.h"
#include <algorithm>

constexpr MgErr kNoPanelErr = 1000;

// Between 1000 and 1180, the others belong to units that are being edited.
static constexpr Answer kAnswers[] = {
    {1005, 1005, kNotSupportedErr}, {1013, 1015, kUnknownMethodErr}, {1016, 1016, kNoPanelErr}, {1017, 1017, kUnknownMethodErr}, {1019, 1019, kNotSupportedErr},
    {1030, 1030, kUnknownMethodErr}, {1042, 1042, kNoErr}, {1059, 1059, kNoPanelErr}, {1062, 1062, kNoPanelErr},
    {1068, 1068, kNoPanelErr}, {1078, 1078, kUnknownMethodErr}, {1083, 1084, kNoErr},
    {1085, 1085, kUnknownMethodErr}, {1088, 1088, kUnknownMethodErr}, {1104, 1104, kUnknownMethodErr}, {1109, 1109, kUnknownMethodErr},
    {1115, 1115, kUnknownMethodErr}, {1117, 1119, kUnknownMethodErr}, {1121, 1123, kUnknownMethodErr}, {1141, 1142, kUnknownMethodErr},
    {1152, 1156, kNoErr}, {1159, 1159, kUnknownMethodErr}, {1162, 1167, kUnknownMethodErr}, {1175, 1178, kUnknownMethodErr},
};
static_assert(AreInOrder(kAnswers));

static const KQMethod* FindMethod(int32_t id)
{
    for (const auto& table : {KQRunMethods(), KQValueMethods(), KQTagMethods(), KQLinkMethods()})
        if (const auto found = std::ranges::lower_bound(table, id, {}, &KQMethod::id); found != table.end() && found->id == id)
            return &*found;
    return nullptr;
}

MgErr KQDoMethod(KQRef* ref, int32_t id, int32_t count, JQObjParamRec* parameters, PStr errorText, MethAsyncRef** async)
{
    Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return kBadKQRefErr;
    const CallFrame frame(errorText, async);
    if (const KQMethod* const method = FindMethod(id))
        return method->call(KQMethodCall(*ref, *unit, count, parameters, errorText, async));
    const MgErr err = AnswerFor(kAnswers, id, 1000 <= id && id <= 1180 ? kNotInThisSystemErr : kUnknownMethodErr);
    if (err == kUnknownMethodErr)
        DBG_REPORT(kDPrintf, "KQDoMethod: bad selector: " << id);
    return err;
}
