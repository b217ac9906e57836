// What compiled code calls with its operands by value, and what its compiler expects of a run-time library.
#pragma once
#include "gencode/CallbackModule.h"

class LLVMGencodeCallbacks : public gencode::CallbackModule_T<LLVMGencodeCallbacks, 48, 85> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "LLVMCallbacks";
    static LLVMGencodeCallbacks* Instance();
};
