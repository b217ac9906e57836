#include "files/manager/DefaultDir.h"
#include "core/Types.h"
#include "platform/FileSystem.h"

void GetDefaultDirString(OrNull<std::string*> out)
{
    char folder[1024];
    if (!out)
        return;
    target::ioDefPathGet(folder);
    *out = folder;
}
