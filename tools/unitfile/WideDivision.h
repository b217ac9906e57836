/* Division of 64-bit integers, for a processor that has no instruction for it. The compiler calls these
   functions by fixed names. The tool compile-code adds this file to code that needs it. */
#pragma once

static unsigned long long DivideWide(unsigned long long dividend, unsigned long long divisor, unsigned long long* rest)
{
    unsigned long long quotient = 0, bit = 1;
    while (divisor < dividend && !(divisor >> 63)) {
        divisor <<= 1;
        bit <<= 1;
    }
    for (; bit; bit >>= 1, divisor >>= 1)
        if (dividend >= divisor) {
            dividend -= divisor;
            quotient |= bit;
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
