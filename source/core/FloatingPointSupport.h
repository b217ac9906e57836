// Floating-point constants, classes, rounding, and the 16-byte form in which extended numbers are stored
// and sent. In memory an extended number is a double.
#pragma once
#include "core/ServiceRegistry.h"
#include <bit>
#include <numbers>

inline constexpr float gSInfinity = std::bit_cast<float>(0x7F800000u);
inline constexpr float gSNegInfinity = -gSInfinity;
inline constexpr double gDInfinity = gSInfinity, gDNegInfinity = gSNegInfinity;
inline constexpr double gDNaN = std::bit_cast<double>(0x7FFFFFFF00000000ull);
inline constexpr double gDPi = std::numbers::pi, gDHalfPi = gDPi / 2, gDTwoPi = gDPi * 2;

inline constexpr double gEInfinity = gDInfinity, gENegInfinity = gDNegInfinity, gENaN = gDNaN;
inline constexpr double gEPi = gDPi, gEHalfPi = gDHalfPi, gETwoPi = gDTwoPi, gERecipPi = std::numbers::inv_pi;
inline constexpr double gEE = std::numbers::e, gERecipE = 0.36787944117144233;
inline constexpr double gEln10 = std::numbers::ln10, gELnOfTwo = std::numbers::ln2;
inline constexpr double gELogOfE = std::numbers::log10e, gELnOfPi = 1.1447298858494002;
inline constexpr double gEOne = 1, gEZero = 0, gEMaxW = INT16_MAX, gEMaxL = INT32_MAX;
inline constexpr double gEEpsilon = 0x1p-52, gEEpsilonExt = 0x1p-63, gEEpsilonSgl = 0x1p-23;
// Constants of nature, in SI units
inline constexpr double gEPlanck = 6.6260693e-34, gEElemChg = 1.60217653e-19, gESpeedLt = 299792458.0;
inline constexpr double gEGravity = 6.6742e-11, gEAvgdro = 6.0221415e23, gERydbrg = 10973731.568525;
inline constexpr double gEMlrGas = 8.314472;

extern "C" {

// For compiled code, which can use functions but not constants.
inline float GetSInfinity() { return gSInfinity; }
inline float GetSNegInfinity() { return gSNegInfinity; }
inline double GetDInfinity() { return gDInfinity; }
inline double GetDNegInfinity() { return gDNegInfinity; }
inline double GetDNaN() { return gDNaN; }
inline double GetDPi() { return gDPi; }
inline double GetDHalfPi() { return gDHalfPi; }
inline double GetDTwoPi() { return gDTwoPi; }
inline double GetEInfinity() { return gEInfinity; }
inline double GetENegInfinity() { return gENegInfinity; }
inline double GetENaN() { return gENaN; }
inline double GetEPi() { return gEPi; }
inline double GetEHalfPi() { return gEHalfPi; }
inline double GetETwoPi() { return gETwoPi; }
inline double GetEOne() { return gEOne; }
inline double GetEZero() { return gEZero; }

enum FPClass : int32_t {
    kFPSignalingNaN, kFPQuietNaN, kFPNegInfinity, kFPPosInfinity, kFPNegDenormal, kFPPosDenormal,
    kFPNegZero, kFPPosZero, kFPNegNormal, kFPPosNormal,
};
FPClass GetFPClass(double x);

// Convert between a double and 16 bytes: an IEEE 754 binary128, most significant byte first, at any alignment.
// Reading rounds; a value outside the range of a double becomes infinite or 0.
void Float64ToFloatExt(const double* value, void* ext);  // ext: 16 bytes
void FloatExtToFloat64(const void* ext, double* value);  // ext: 16 bytes

// Return the nearest integer, or the even one of two that are equally near, limited to the range of the type. NaN
// gives the largest value.
int8_t Float64ToInt8(double x);
int16_t Float64ToInt16(double x);
int32_t Float64ToInt32(double x);
int64_t Float64ToInt64(double x);
uint8_t Float64ToUInt8(double x);
uint16_t Float64ToUInt16(double x);
uint32_t Float64ToUInt32(double x);
uint64_t Float64ToUInt64(double x);
inline int64_t FloatExtToInt64(double x) { return Float64ToInt64(x); }
inline uint64_t FloatExtToUInt64(double x) { return Float64ToUInt64(x); }

void PolarToRectangular(double* magnitudeInOut, double* angleInOut);  // replaces the arguments by the real and the imaginary part

}

// The constants need no initialisation, but the start order of the services contains this name.
class FloatingPointConstants : public IServiceObject {
public:
    MgErr Init() override { return kNoErr; }
    MgErr Uninit() override { return kNoErr; }
    const char* GetName() const override { return "FloatingPointConstants"; }
    void GetDependencies(IServiceDependencyList* list) const override {}
};
inline FloatingPointConstants* FloatingPointConstantsService()
{
    return GetModularizationInterface<FloatingPointConstants>();
}
