#include "context/FileTypes.h"
#include "core/DebugStream.h"
#include <map>

static std::map<QuadChar, OpenFileProc>& Handlers()
{
    static std::map<QuadChar, OpenFileProc> handlers;
    return handlers;
}

MgErr RegisterFileTypeHandler(QuadChar type, OpenFileProc open)
{
    if (Handlers().try_emplace(type, open).second)
        return kNoErr;
    DBG_REPORT(kDWarn, DbgFmtQuadChar(type) << " already registered");
    return kArgErr;
}

MgErr UnregisterFileTypeHandler(QuadChar type, OpenFileProc open)
{
    const auto found = Handlers().find(type);
    if (found == Handlers().end() || found->second != open)
        return kArgErr;
    Handlers().erase(found);
    return kNoErr;
}

OpenFileProc FindFileTypeHandler(QuadChar type)
{
    const auto found = Handlers().find(type);
    return found == Handlers().end() ? nullptr : found->second;
}
