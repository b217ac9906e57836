#include "gencode/callbacks/PatchJQRTRefCallbacks.h"

static const RTRoutine gPatchJQRTRefCallbacks[8] = {
    NonExistantRoutine, NonExistantRoutine, NonExistantRoutine, NonExistantRoutine,
    NonExistantRoutine, NonExistantRoutine, NonExistantRoutine, NonExistantRoutine,
};

PatchJQRTRefCallbacks* PatchJQRTRefCallbacks::Instance()
{
    static PatchJQRTRefCallbacks S_inst(gPatchJQRTRefCallbacks);
    return &S_inst;
}
