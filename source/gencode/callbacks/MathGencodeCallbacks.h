// Routines that compiled code calls with pointers to the operands.
#pragma once
#include "gencode/CallbackModule.h"

class MathGencodeCallbacks : public gencode::CallbackModule_T<MathGencodeCallbacks, 5, 247> {
public:
    using CallbackModule_T::CallbackModule_T;
    static constexpr const char* M_name = "MathCallbacks";
    static MathGencodeCallbacks* Instance();
};
