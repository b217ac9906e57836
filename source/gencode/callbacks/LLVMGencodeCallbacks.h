// Routines that compiled code calls with operands passed by value, and routines that its compiler expects
// from a run-time library.
#pragma once
#include "gencode/CallbackModule.h"

class LLVMGencodeCallbacks : public gencode::CallbackModule_T<LLVMGencodeCallbacks, 48, 85> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "LLVMCallbacks";
    static LLVMGencodeCallbacks* Instance();
};
