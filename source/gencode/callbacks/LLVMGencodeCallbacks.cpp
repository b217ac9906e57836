#include "gencode/callbacks/LLVMGencodeCallbacks.h"
#include "gencode/MathRoutines.h"
#include <cstring>

using namespace gencode::math;

extern "C" {  // functions of the compiler's library that convert 64-bit integers to floating-point numbers
double __floatdidf(int64_t);
double __floatundidf(uint64_t);
float __floatdisf(int64_t);
float __floatundisf(uint64_t);
}

using Function = double(double);
using Function2 = double(double, double);

// Lists of routines for singles, doubles and extended numbers. Some routines serve all three.
#define RT_THREE(routine) routine, routine, routine
#define BY_VALUE(Name) AsRTRoutine(FOf<Name, float>), AsRTRoutine(FOf<Name, double>), AsRTRoutine(FOf<Name, double>)
#define BY_VALUE2(Name) AsRTRoutine(FOf2<Name, float>), AsRTRoutine(FOf2<Name, double>), AsRTRoutine(FOf2<Name, double>)
#define RT_WIDTHS(Name) AsRTRoutine(Name<float>), AsRTRoutine(Name<double>), AsRTRoutine(Name<double>)

static const RTRoutine gLLVMGencodeCallbacks[85] = {
    AsRTRoutine(std::memcpy), AsRTRoutine(std::memmove), AsRTRoutine(std::memset),
    RT_THREE(AsRTRoutine<Function>(std::sqrt)),
    RT_THREE(AsRTRoutine<Function>(std::log)),
    RT_THREE(AsRTRoutine<Function>(std::log10)),
    RT_THREE(AsRTRoutine<Function2>(std::pow)),
    AsRTRoutine<Function2>(std::fmod), AsRTRoutine<Function2>(std::atan2),
    RT_THREE(AsRTRoutine<Function>(std::sin)),
    RT_THREE(AsRTRoutine<Function>(std::cos)),
    AsRTRoutine(__floatdidf), AsRTRoutine(__floatundidf),
    AsRTRoutine(Float64ToInt8), AsRTRoutine(Float64ToInt16), AsRTRoutine(Float64ToInt32), AsRTRoutine(Float64ToInt64),
    AsRTRoutine(Float64ToUInt8), AsRTRoutine(Float64ToUInt16), AsRTRoutine(Float64ToUInt32), AsRTRoutine(Float64ToUInt64),
    RT_THREE(AsRTRoutine<Function>(std::floor)),
    RT_THREE(AsRTRoutine<Function>(std::ceil)),
    RT_THREE(AsRTRoutine(gencode::math::rint)),
    RT_THREE(AsRTRoutine(gencode::math::lrint)),
    RT_WIDTHS(FComplexRToP),
    RT_WIDTHS(FComplexPToR),
    BY_VALUE2(Logx),
    BY_VALUE(Log2),
    BY_VALUE(Log10),
    BY_VALUE(Logn),
    BY_VALUE2(Powx),
    BY_VALUE(Exp),
    BY_VALUE(Pow2),
    BY_VALUE(Pow10),
    BY_VALUE2(iScale),
    BY_VALUE2(Atan2),
    AsRTRoutine(FloatExtToInt64), AsRTRoutine(FloatExtToUInt64),
    AsRTRoutine(__floatdisf), AsRTRoutine(__floatundisf),
};

LLVMGencodeCallbacks* LLVMGencodeCallbacks::Instance()
{
    static LLVMGencodeCallbacks instance(gLLVMGencodeCallbacks);
    return &instance;
}
