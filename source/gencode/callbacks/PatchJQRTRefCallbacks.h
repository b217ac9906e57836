// The category reserved for the code patcher. Its indices mark records of a reference list, so none of them
// is a routine that can be called.
#pragma once
#include "gencode/CallbackModule.h"

class PatchJQRTRefCallbacks : public gencode::CallbackModule_T<PatchJQRTRefCallbacks, 2, 8> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "PatchJQRTRefCallbacks";
    static PatchJQRTRefCallbacks* Instance();
};
