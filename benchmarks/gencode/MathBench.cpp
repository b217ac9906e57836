// Functions of complex numbers, beside those of the standard library.
#include "gencode/MathRoutines.h"
#include <benchmark/benchmark.h>
#include <complex>

using gencode::math::Complex;

// Calls the function with four fixed numbers in turn, so that no single argument decides the time.
// Number must be constructible from two doubles in braces, as both complex types are.
template <class Number, class Function> static void CallAll(benchmark::State& state, Function function)
{
    static const Number kNumbers[] = {{0.3, -0.4}, {-2, 0.5}, {1.5707963267948966, 1e-9}, {12.5, 3}};
    uint32_t i = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(function(kNumbers[i++ % 4]));
}

// ours is the bare name of a function, whereas peer is a whole expression in z that becomes the
// lambda's body.
#define FUNCTION(name, ours, peer)                                                                                         \
    BENCHMARK_CAPTURE(CallAll<Complex>, name/ours, [](Complex z) { return gencode::math::ours(z); })->Name(#name "/ours"); \
    BENCHMARK_CAPTURE(CallAll<std::complex<double>>, name/peer, [](std::complex<double> z) { return peer; })->Name(#name "/peer")

FUNCTION(tangent, Tan, std::tan(z));
// The standard library has no complex cotangent, so its peer is put together from the tangent.
FUNCTION(cotangent, Cot, 1. / std::tan(z));
FUNCTION(hyperbolic tangent, Tanh, std::tanh(z));
FUNCTION(sine by angle, Sinc, std::sin(z) / z);
