/*
 * Checks numbered math routines, and the compiler's own 64-bit conversions and divisions, against
 * known results. Main runs six independent groups in turn, and ChecksAreDone ends the unit. The
 * macros declare each routine right where they call it, so the signature written there decides how
 * operands are passed.
 */
#include "Checks.h"
#include "reckons.h"

#define INFINITE __builtin_inf()
#define HALF_PI 1.5707963267948966

/* Compares numbers, apart from rounding. NaN equals itself, and -0 differs from 0. */
static int Is(double got, double expected)
{
    const double difference = got - expected, size = expected < 0 ? -expected : expected;
    /* A relative tolerance fails for these: at 0 it would be 0, and infinity minus infinity is
       NaN. So zeros and infinities must match exactly, sign included. */
    if (expected != expected || expected == 0 || size == INFINITE)
        return expected != expected ? got != got : got == expected && __builtin_signbit(got) == __builtin_signbit(expected);
    /* For an expected 1000, a difference of 0.001 still passes. A NaN result fails, as comparisons
       with NaN are false. */
    return difference <= size * 1e-6 && -difference <= size * 1e-6;
}

/* Category 5: operands and results by their addresses. Each routine for singles is followed by those for doubles and extended numbers. */
#define GIVES(Type, slot, x, expected) ({ void RT_ROUTINE(5, slot)(const Type*, Type*); Type value = x; RT_ROUTINE(5, slot)(&value, &value); Is(value, expected); })
/* Tries one operand on three slots; those for extended numbers get doubles here. GIVES passes one
   variable as both operand and result, so a routine must read it before writing. */
#define REAL(single, asDouble, asExtended, x, expected) CHECK(GIVES(float, single, x, expected) && GIVES(double, asDouble, x, expected) && GIVES(double, asExtended, x, expected))
#define GIVES2(Type, slot, x, y, expected) \
    ({ void RT_ROUTINE(5, slot)(const Type*, const Type*, Type*); Type a = x, b = y, to = 0; RT_ROUTINE(5, slot)(&a, &b, &to); Is(to, expected); })
#define REAL2(single, asDouble, asExtended, x, y, expected) \
    CHECK(GIVES2(float, single, x, y, expected) && GIVES2(double, asDouble, x, y, expected) && GIVES2(double, asExtended, x, y, expected))
/* For routines that return their answer as an int; only those for doubles are tried. */
#define TELLS2(slot, x, y) ({ int RT_ROUTINE(5, slot)(const double*, const double*); const double a = x, b = y; RT_ROUTINE(5, slot)(&a, &b); })
#define TELLS(slot, x) ({ int RT_ROUTINE(5, slot)(const double*); const double a = x; RT_ROUTINE(5, slot)(&a); })

static void UseRealNumbers(void)
{
    /* 2.5 must give 2, which rules out rounding halves up, and -0.5 must give 0 and not -0, as Is
       compares the signs of zeros. */
    REAL(11, 12, 13, -2.5, 2.5);      REAL(14, 15, 16, 2.5, 2);         REAL(14, 15, 16, -0.5, 0);   REAL(17, 18, 19, 2, -2);
    REAL(20, 21, 22, 6.25, 2.5);      REAL(23, 24, 25, 0, -INFINITE);   REAL(23, 24, 25, -1, NAN_HERE); REAL(26, 27, 28, 1000, 3);
    REAL(29, 30, 31, 8, 3);           REAL(32, 33, 34, 0, 0);           REAL(35, 36, 37, 1, 2.718281828459045); REAL(38, 39, 40, 0, 0);
    REAL(41, 42, 43, 3, 1000);        REAL(44, 45, 46, -1, 0.5);        REAL(47, 48, 49, 4, 0.25);   REAL(50, 51, 52, 1.2, 2);
    REAL(53, 54, 55, -1.2, -2);       REAL(56, 57, 58, 1, 2);           REAL(59, 60, 61, 1, 0);      REAL(62, 63, 64, -7, -1);
    /* Where 0 is expected, the operand is one whose exact result is 0, because Is allows no
       rounding there. */
    REAL(65, 66, 67, HALF_PI, 1);     REAL(68, 69, 70, 0, 1);           REAL(71, 72, 73, 0, 0);      REAL(74, 75, 76, 0, 1);
    REAL(77, 78, 79, HALF_PI, 1);     REAL(80, 81, 82, HALF_PI / 2, 1); REAL(83, 84, 85, 1, HALF_PI); REAL(86, 87, 88, 0, HALF_PI);
    REAL(89, 90, 91, INFINITE, HALF_PI); REAL(92, 93, 94, 0, 0);        REAL(95, 96, 97, 0, 1);      REAL(98, 99, 100, INFINITE, 1);
    REAL(101, 102, 103, -1, -0.881373587019543); REAL(104, 105, 106, 1, 0); REAL(107, 108, 109, 0.5, 0.5493061443340548); REAL(110, 111, 112, 0, 1);
    /* Two kinds of remainder: with the quotient cut off to -3, -7 - 2 * -3 is -1; with it rounded
       down to -4, -7 - 2 * -4 is 1. */
    REAL2(119, 120, 121, -7, 2, -1);  REAL2(122, 123, 124, -7, 2, 1);   REAL2(194, 195, 196, 1, 2, 3); REAL2(197, 198, 199, 1, 2, -1);
    REAL2(200, 201, 202, 3, 2, 6);    REAL2(203, 204, 205, 1, 0, INFINITE); REAL2(206, 207, 208, 2, 8, 3); REAL2(209, 210, 211, 2, 10, 1024);
    /* 0 and 1 must give a quarter turn, so x comes before y. The 2.9 is cut to 2, since 3 * 2^2 is
       12; rounding it to 3 would give 24. */
    REAL2(212, 213, 214, 0, 1, HALF_PI); REAL2(215, 216, 217, 3, 2.9, 12);
    CHECK(TELLS(174, NAN_HERE) && !TELLS(174, 1) && TELLS(177, 0) && TELLS(180, NAN_HERE) && TELLS(183, 0) && !TELLS(186, 1) && TELLS(189, 1) && TELLS(192, -1));
    /* Slot 230 must hold for 1 and NaN, which among C's comparisons only != does. */
    CHECK(TELLS2(227, 1, 1) && TELLS2(230, 1, NAN_HERE) && TELLS2(233, 2, 1) && !TELLS2(236, 2, 1) && TELLS2(239, 2, 1) && !TELLS2(242, 1, 1));
    int RT_ROUTINE(5, 0)(double);
    double RT_ROUTINE(5, 1)(double, int), RT_ROUTINE(5, 2)(double), RT_ROUTINE(5, 6)(double, double);
    /* These take values instead of addresses. Slot 1 scales by a power of two, 3 * 2^2 = 12, and
       slot 2 takes 3.5 to 4. */
    CHECK(RT_ROUTINE(5, 0)(NAN_HERE) && RT_ROUTINE(5, 1)(3, 2) == 12 && RT_ROUTINE(5, 2)(3.5) == 4 && RT_ROUTINE(5, 6)(7.5, 2) == 1.5);
    void RT_ROUTINE(5, 114)(const double*, double*, double*), RT_ROUTINE(5, 117)(const double*, double*, double*);
    double eight = 8, mantissa = 0, exponent = 0, sine = 0, cosine = 0;
    RT_ROUTINE(5, 114)(&eight, &mantissa, &exponent);
    /* Either result may be left out by a null pointer. 8 is 1 * 2^3, so the mantissa is 1 and not
       0.5 as with frexp. */
    RT_ROUTINE(5, 114)(&eight, 0, &exponent);
    CHECK(mantissa == 1 && exponent == 3);
    const double right = HALF_PI;
    RT_ROUTINE(5, 117)(&right, &sine, 0);
    RT_ROUTINE(5, 117)(&right, 0, &cosine);
    /* HALF_PI is rounded, so its cosine is about 6e-17 instead of 0. */
    CHECK(sine == 1 && cosine < 1e-15);
    void RT_ROUTINE(5, 245)(const double*, const double*, double*, double*);
    double least = 0, most = 0;
    /* The larger number is stored through the third argument, the smaller through the fourth. */
    RT_ROUTINE(5, 245)(&eight, &right, &most, &least);
    CHECK(most == 8 && least == right);
}

/* The corresponding routines for doubles, whose results may take the operands' place. */
#define COMPLEX(slot, a, b, c, d)                                              \
    CHECK(({                                                                   \
        void RT_ROUTINE(5, slot)(const double*, double*);                      \
        double z[2] = {a, b};                                                  \
        RT_ROUTINE(5, slot)(z, z);                                             \
        Is(z[0] + 1, c + 1.0) && Is(z[1] + 1, d + 1.0);                        \
    }))

/* COMPLEX adds 1 to both sides before comparing. A part that should be 0 but comes out as 6e-17
   then passes as 1, where Is would reject it against a plain 0. */
static void UseComplexNumbers(void)
{
    COMPLEX(126, 0, 2, 0, -0.5);              COMPLEX(129, 0, 1, 0, 1.1752011936438014); COMPLEX(132, 0, 1, 1.5430806348152437, 0);
    COMPLEX(135, 0, 1, 0, 0.7615941559557649); COMPLEX(138, HALF_PI / 2, 0, 1, 0);       COMPLEX(141, 1, 0, HALF_PI, 0);
    COMPLEX(144, 0, 0, HALF_PI, 0);           COMPLEX(147, 1, 0, HALF_PI / 2, 0);        COMPLEX(150, 0, HALF_PI, 0, 1);
    /* Where -1 is expected, the sum is 0 and must match exactly, so the real part of slot 153 may
       not be rounded at all. */
    COMPLEX(153, 0, 2 * HALF_PI, -1, 0);      COMPLEX(156, 0, HALF_PI / 2, 0, 1);        COMPLEX(159, 0, 1, 0, HALF_PI);
    COMPLEX(162, 0, 0, 0, HALF_PI);           COMPLEX(165, 0, 1, 0, HALF_PI / 2);        COMPLEX(168, 0, 0, 1, 0);
    void RT_ROUTINE(5, 221)(const double*, const double*, double*), RT_ROUTINE(5, 224)(const double*, const double*, double*);
    void RT_ROUTINE(5, 223)(const float*, const float*, float*);
    double sum[2], product[2];
    const double x[] = {1, 2}, y[] = {3, -4};
    const float narrow[] = {1, 2};
    float square[2];
    RT_ROUTINE(5, 221)(x, y, sum);
    RT_ROUTINE(5, 224)(x, y, product);
    RT_ROUTINE(5, 223)(narrow, narrow, square);
    /* (1 + 2i) + (3 - 4i) is 4 - 2i, their product is 3 + 8 + (6 - 4)i = 11 + 2i, and 1 + 2i
       squared is 1 - 4 + 4i. */
    CHECK(sum[0] == 4 && sum[1] == -2 && product[0] == 11 && product[1] == 2 && square[0] == -3 && square[1] == 4);
}

static void UseWholeNumbers(void)
{
    /* Quotients are rounded down and the remainder takes the divisor's sign: -4 * 2 + 1 is -7, and
       -4 * -2 - 1 is 7. Dividing by 0 gives 0 and leaves the dividend as remainder. The least
       number divided by -1 stays as it is, because 2^63 doesn't fit. */
    static const struct { long long x, y, quotient, remainder; } cases[] = {
        {-7, 2, -4, 1}, {7, -2, -4, -1}, {9, 0, 0, 9}, {1ll << 63, -1, 1ll << 63, 0}, {6000000000ll, 7, 857142857, 1}};
    long long RT_ROUTINE(5, 218)(const long long*, const long long*, long long*, long long*);
    unsigned long long RT_ROUTINE(5, 219)(const unsigned long long*, const unsigned long long*, unsigned long long*, unsigned long long*);
    for (int i = 0; i < COUNT_OF(cases); i++) {
        /* No case expects a 5, so an output that isn't written shows. */
        long long quotient = 5, remainder = 5;
        CHECK(RT_ROUTINE(5, 218)(&cases[i].x, &cases[i].y, &quotient, &remainder) == cases[i].quotient);
        CHECK(quotient == cases[i].quotient && remainder == cases[i].remainder);
    }
    const unsigned long long most = ~0ull, two = 2, none = 0;
    unsigned long long rest = 5;
    /* The quotient's address may be null, as the quotient is returned too. */
    CHECK(RT_ROUTINE(5, 219)(&most, &two, 0, &rest) == most / 2 && rest == 1 && !RT_ROUTINE(5, 219)(&most, &none, 0, &rest) && rest == most);
}

/* Category 48: values are passed directly, as present compilers do. Its routines for singles take doubles, too. */
#define BY_VALUE(slot, x, expected) CHECK(({ double RT_ROUTINE(48, slot)(double); Is(RT_ROUTINE(48, slot)(x), expected); }))
#define BY_VALUE2(slot, x, y, expected) CHECK(({ double RT_ROUTINE(48, slot)(double, double); Is(RT_ROUTINE(48, slot)(x, y), expected); }))
#define ROUNDED(Type, slot, x, expected) CHECK(({ Type RT_ROUTINE(48, slot)(double); RT_ROUTINE(48, slot)(x) == expected; }))

static void UseValues(void)
{
    BY_VALUE(4, 6.25, 2.5);    BY_VALUE(7, 1, 0);         BY_VALUE(10, 100, 2);      BY_VALUE2(13, 2, 3, 8);   BY_VALUE2(15, 7, 4, 3);
    /* Slot 16 takes y before x, while slot 79 below takes x before y; both angles are a quarter
       turn. */
    BY_VALUE2(16, 1, 0, HALF_PI); BY_VALUE(18, 0, 0);     BY_VALUE(21, 0, 1);        BY_VALUE(34, -1.5, -2);   BY_VALUE(37, 1.5, 2);
    BY_VALUE(40, 2.5, 2);      BY_VALUE2(52, 2, 8, 3);    BY_VALUE(55, 8, 3);        BY_VALUE(58, 1000, 3);    BY_VALUE(60, 0, -INFINITE);
    BY_VALUE(61, -1, NAN_HERE); BY_VALUE2(64, 2, 3, 8);   BY_VALUE(67, 0, 1);        BY_VALUE(70, 3, 8);       BY_VALUE(73, 2, 100);
    BY_VALUE2(76, 3, 2.9, 12); BY_VALUE2(79, 0, 1, HALF_PI);
    /* Numbers beyond the type's range become its nearest limit, such as 200 to 127 and -5 to 0.
       Halves go to the even neighbour: 2.5 to 2, but 3.5 to 4. */
    ROUNDED(signed char, 25, 200, 127);       ROUNDED(short, 26, -1e9, -32768);          ROUNDED(int, 27, 2.5, 2);
    ROUNDED(long long, 28, -3e9, -3000000000ll); ROUNDED(unsigned char, 29, -5, 0);      ROUNDED(unsigned short, 30, 70000, 65535);
    ROUNDED(unsigned, 31, 4e9, 4000000000u);  ROUNDED(unsigned long long, 32, 1e30, ~0ull); ROUNDED(int, 43, 3.5, 4);
    double RT_ROUTINE(48, 23)(long long), RT_ROUTINE(48, 24)(unsigned long long);
    float RT_ROUTINE(48, 83)(long long), RT_ROUTINE(48, 84)(unsigned long long);
    /* A double can't hold 2^64 - 1, so it becomes 2^64. */
    CHECK(RT_ROUTINE(48, 23)(-5) == -5 && RT_ROUTINE(48, 24)(~0ull) == 18446744073709551616.0 && RT_ROUTINE(48, 83)(-5) == -5 && RT_ROUTINE(48, 84)(6) == 6);
    int RT_ROUTINE(48, 46)(double*, double*), RT_ROUTINE(48, 49)(double*, double*);
    double re = -3, im = 0;
    /* Turns -3 + 0i into radius 3 and angle pi in place; slot 49 then turns the same variables
       back. This leaves im at about 4e-16, hence the small allowance. */
    RT_ROUTINE(48, 46)(&re, &im);
    CHECK(re == 3 && Is(im, 2 * HALF_PI) && !RT_ROUTINE(48, 49)(&re, &im) && Is(re, -3) && im < 1e-15);
}

/* C cuts off fractions, unlike the engine's routines. `real` is volatile, as the compiler would compute the result itself. */
#define BECOMES(Real, Type, x, expected) CHECK(({ volatile Real real = x; (Type)real == (expected); }))

static void UseConversions(void)
{
    /* The least number is computed, as C has no negative literals and 2^63 alone is too large for
       the type. */
    const long long most = ~0ull >> 1, least = -most - 1;
    BECOMES(double, long long, 2.7, 2);            BECOMES(double, long long, -2.7, -2);           BECOMES(double, long long, -0.9, 0);
    /* Close to 2^32, a mistake in carrying between the lower and upper 32 bits would show. */
    BECOMES(double, long long, 4294967295.9, 4294967295ll); BECOMES(double, long long, -4294967296.5, -4294967296ll);
    /* Doubles just below 2^63 are 1024 apart, so the largest of them is 2^63 - 1024, which is
       `most` - 1023. */
    BECOMES(double, long long, 0x1.fffffffffffffp62, most - 1023); BECOMES(double, long long, -0x1p63, least);
    /* C doesn't define conversions beyond the range; here they must give the nearest limit. */
    BECOMES(double, long long, 1e30, most);        BECOMES(double, long long, -1e30, least);       BECOMES(double, unsigned long long, 1e30, ~0ull);
    /* 1.5 * 2^63 is above the signed range but fits the unsigned one. */
    BECOMES(double, unsigned long long, 2.7, 2);   BECOMES(double, unsigned long long, -0.9, 0);   BECOMES(double, unsigned long long, 0x1.8p63, 3ull << 62);
    BECOMES(float, long long, -1234.75f, -1234);   BECOMES(float, unsigned long long, 0x1p40f, 1ull << 40);
}

/* The numbers are volatile, as the compiler would divide them itself. */
static void UseDivision(void)
{
    /* The divisors lie on both sides of 16 and 32 bits, and one dividend is smaller than its
       divisor. For example, 2^64 - 1 is (2^32 - 1) * (2^32 + 1), so its rest is 0. */
    static const volatile struct { unsigned long long dividend, divisor, quotient, rest; } cases[] = {
        {1767300000123, 1000, 1767300000, 123}, {999, 1000, 0, 999}, {~0ull, 0xFFFE, 281483566907400, 15}, {0xFFFFFFFF0000, 0xFFFF, 4295032832, 0},
        {~0ull, 0x10000, 281474976710655, 65535}, {~0ull, 86400000, 213503982334, 51951615}, {1000000000000000000, 1000000007, 999999993, 49},
        {~0ull, 0xFFFFFFFF, 4294967297, 0}, {~1ull, 0x100000001, 4294967294, 4294967296}, {1ull << 63, ~0ull >> 1, 1, 1}, {~1ull, ~0ull, 0, ~1ull},
    };
    for (int i = 0; i < COUNT_OF(cases); i++) {
        const unsigned long long a = cases[i].dividend, b = cases[i].divisor, quotient = cases[i].quotient, rest = cases[i].rest;
        CHECK(a / b == quotient && a % b == rest);
        const long long x = a, y = b;
        /* Numbers above the signed range turn negative and are skipped. C cuts quotients toward
           zero and gives the rest the dividend's sign: -999 % 1000 is -999, and 999 % -1000 is
           999. */
        if (x > 0 && y > 0)
            CHECK(-x / y == -(long long)quotient && x / -y == -(long long)quotient && -x / -y == quotient && -x % y == -(long long)rest && x % -y == rest);
    }
}

ResumePoint Main(struct QElement* element)
{
    UseRealNumbers();
    UseComplexNumbers();
    UseWholeNumbers();
    UseValues();
    UseConversions();
    UseDivision();
    return ChecksAreDone();
}
