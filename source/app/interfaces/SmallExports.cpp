#include "app/interfaces/SmallExports.h"
#include "core/ByteOrder.h"

int32_t GetALong(const void* from) { return int32_t(ReadBE32(from)); }
int32_t SetALong(void* to, int32_t value)
{
    WriteBE32(to, uint32_t(value));
    return value;
}

MgErr DisableCursorClick(...) { return kNotSupportedErr; }
MgErr UserSetCursor(...) { return kNotSupportedErr; }
MgErr ReleaseCursor(...) { return kNotSupportedErr; }
MgErr CreateSystemCursor(...) { return kNotSupportedErr; }
MgErr CreatePremadeFileCursor(...) { return kNotSupportedErr; }
MgErr CopyGlobalWhoInvokedIconEditorToDiagram(...) { return kNotSupportedErr; }
MgErr InitAutoSaveHandler() { return kNotSupportedErr; }

static void Refuse(MgErr* err)
{
    if (err)
        *err = kNotSupportedErr;
}
void JQCloseLibRefs(void*, MgErr* err) { Refuse(err); }
void JQOpenLibRefs(void*, MgErr* err) { Refuse(err); }
void JQLaunchExample(void*, void*, void*, MgErr* err) { Refuse(err); }
void JQGetSoftwareName(void*, void*, void*, MgErr* err) { Refuse(err); }
void JQGetExamplesPath(void*, void*, void*, MgErr* err) { Refuse(err); }
void JQGetExampleDescription(void*, void*, void*, void*, MgErr* err) { Refuse(err); }
void JQGetInstalledDevices(void*, void*, void*, MgErr* err) { Refuse(err); }

void LogFileHasBeenSaved() {}  // nobody asks whether it has
int32_t HasFileCacheOpenedFile(const void*) { return 0; }
int32_t EnableRefLeakReporting() { return 0; }
