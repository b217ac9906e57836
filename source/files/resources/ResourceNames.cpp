#include "files/resources/ResourceNames.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "text/strings/PString.h"
#include "text/strings/StringUtils.h"

QuadChar HasRezExt(OrNull<ConstPath> path) { return path ? PathRef::GetTypeFromExtension(path->Name()) : 0; }
QuadChar PStrHasRezExt(ConstPStr name) { return PathRef::GetTypeFromExtension(StdStringFromPStr(name)); }

int32_t PStrStripRezExt(PStr nameInOut, QuadChar typeOrAny)
{
    if (typeOrAny && typeOrAny != PStrHasRezExt(nameInOut))
        return 0;
    size_t dot = StdStringFromPStr(nameInOut).rfind('.');
    if (dot == std::string::npos)
        return 0;
    int32_t removed = nameInOut[0] - int32_t(dot);
    nameInOut[0] = uint8_t(dot);
    return removed;
}

MgErr PStrAppendRezExt(PStr nameInOut, QuadChar typeOrNone)
try {
    std::string extension;
    PathRef::AppendExtensionOfType(extension, typeOrNone);
    uint8_t text[256];
    PStrCat(nameInOut, StdStringToPStr(extension, text));
    return kNoErr;
} catch (...) {
    return GetExceptionInCatch(_fileName_, __LINE__).err();
}
