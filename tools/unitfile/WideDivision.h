/* Division of 64-bit integers, and real numbers that become such, for a processor that has no instructions for it. The
   compiler calls these functions by fixed names. The tool compile-code adds this file to code that needs it. */
#pragma once

/* Divides by the first 12 to 16 bits of the divisor, rounded up, in digits of 16 bits, for which the processor has an
   instruction. If the divisor has more bits, the quotient can be too small, and the rest is divided again. */
static unsigned long long DivideWide(unsigned long long dividend, unsigned long long divisor, unsigned long long* rest)
{
    unsigned long long quotient = 0;
    int shift = 0;
    while (divisor >> shift > 0xFFFE)
        shift += 4;
    const unsigned top = (divisor >> shift) + (shift > 0);
    while (dividend >= divisor) {
        const unsigned long long upper = dividend >> shift;
        const unsigned high = upper >> 32, middle = high % top << 16 | (unsigned)upper >> 16, low = middle % top << 16 | (upper & 0xFFFF);
        const unsigned long long part = (unsigned long long)(high / top) << 32 | middle / top << 16 | low / top;
        quotient += part ? part : 1;
        dividend -= part ? part * divisor : divisor;
    }
    *rest = dividend;
    return quotient;
}
static unsigned long long WideAmount(long long number) { return number < 0 ? 0ULL - number : number; }

unsigned long long __udivdi3(unsigned long long dividend, unsigned long long divisor)
{
    unsigned long long rest;
    return DivideWide(dividend, divisor, &rest);
}
unsigned long long __umoddi3(unsigned long long dividend, unsigned long long divisor)
{
    unsigned long long rest;
    DivideWide(dividend, divisor, &rest);
    return rest;
}
long long __divdi3(long long dividend, long long divisor)
{
    const unsigned long long quotient = __udivdi3(WideAmount(dividend), WideAmount(divisor));
    return (dividend ^ divisor) < 0 ? 0ULL - quotient : quotient;
}
long long __moddi3(long long dividend, long long divisor)
{
    const unsigned long long rest = __umoddi3(WideAmount(dividend), WideAmount(divisor));
    return dividend < 0 ? 0ULL - rest : rest;
}

/* Cuts off the fraction, as C does; the engine's own routines round. A number that doesn't fit becomes the nearest that
   does. Each half is converted by itself, because a conversion to 64 bits would call these functions. */
unsigned long long __fixunsdfdi(double number)
{
    const unsigned high = number * 0x1p-32;
    return number < 0 ? 0 : (unsigned long long)high << 32 | (unsigned)(number - high * 0x1p32);
}
long long __fixdfdi(double number)
{
    const unsigned long long amount = __fixunsdfdi(__builtin_fabs(number)), most = (1ULL << 63) - (number > 0);
    const unsigned long long cut = amount < most ? amount : most;
    return number < 0 ? 0ULL - cut : cut;
}
unsigned long long __fixunssfdi(float number) { return __fixunsdfdi(number); }
long long __fixsfdi(float number) { return __fixdfdi(number); }
