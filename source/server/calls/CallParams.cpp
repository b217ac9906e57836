#include "server/calls/CallKQ.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/containers/TDFunction.h"

KQCallParams MakeKQCallParams(int32_t inputCount, int32_t outputCount, OrNull<const CallKQArg*> args)
{
    KQCallParams params;
    for (int32_t i = 0; i < inputCount + outputCount; i++)
        params.push_back({.isOutput = i >= inputCount, .name = StdStringFromPStr(args[i].name), .type = args[i].type, .data = args[i].data});
    return params;
}

static int32_t FindTerminal(const KQCallParam& param, const TDRFunction& pane)
{
    for (uint32_t i = 0; i < pane.NumTerminals(); i++)
        if (pane.IsOutputTerminal(i) == param.isOutput && StdStringFromPStr(pane.GetEltTD(i).GetName()) == param.name)
            return int32_t(i);
    return -1;
}

MgErr MatchKQCallParam(const KQCallParam& param, const TDRFunction& pane, int32_t* terminal)
{
    *terminal = param.index >= 0 ? param.index : FindTerminal(param, pane);
    const bool exists = *terminal >= 0 && uint32_t(*terminal) < pane.NumTerminals();
    return exists && pane.IsOutputTerminal(uint32_t(*terminal)) == param.isOutput ? kNoErr : kArgErr;
}
