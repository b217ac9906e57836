#include "server/methods/KQMethods.h"
#include "core/DebugStream.h"
#include "server/members/OtherMembers.h"
#include "server/members/ServedKQ.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"

static constexpr OtherMethods kOtherKQMethods[] = {
    {1005, 1005, kNoService}, {1013, 1015, kNoMethod}, {1016, 1016, kNoPanel}, {1017, 1017, kNoMethod}, {1019, 1019, kNoService},
    {1030, 1030, kNoMethod}, {1042, 1042, kIgnored}, {1059, 1059, kNoPanel}, {1062, 1062, kNoPanel}, {1068, 1068, kNoPanel},
    {1078, 1078, kNoMethod}, {1083, 1084, kIgnored}, {1085, 1085, kNoMethod}, {1088, 1088, kNoMethod}, {1104, 1104, kNoMethod},
    {1109, 1109, kNoMethod}, {1115, 1115, kNoMethod}, {1117, 1119, kNoMethod}, {1121, 1123, kNoMethod}, {1141, 1142, kNoMethod},
    {1152, 1156, kIgnored}, {1159, 1159, kNoMethod}, {1162, 1167, kNoMethod}, {1175, 1178, kNoMethod},
};
static_assert(AreInOrder(kOtherKQMethods));

KQMethod FindKQMethod(uint32_t method)
{
    const KQMethod* const row = FindRow({KQRunMethods(), KQValueMethods(), KQTagMethods(), KQLinkMethods()}, method);
    return row ? *row : OtherMethod<KQMethod>(kClassUnit, kOtherKQMethods, method);
}

MgErr KQDoMethod(KQRef* ref, const KQMethod& method, const JQMethCallRec& call, MethodOutcome* outcome)
{
    Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return kBadKQRefErr;
    if (method.call)
        return method.call(KQMethodCall(*ref, *unit, call, outcome));
    if (method.notCalled == kNoMethod)
        DBG_REPORT(kDPrintf, "KQDoMethod: bad selector: " << method.number);
    return method.notCalled;
}
