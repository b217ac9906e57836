/* For programs that take many steps and tell which of them went wrong. The code includes this before its unit's own header, which has

       output problems String
       keep   found    String

   A step is CHECK(number == 5); the program goes on behind one that fails. "return ChecksAreDone();" ends its last clump. */
#pragma once
#include "unitfile/Files.h"

#define CHECK(condition) ((condition) ? 1 : (NoteProblem(&found, __LINE__, #condition), 0))
#define MAP gDataSpace->typeMap
#define COUNT_OF(list) (int)(sizeof(list) / sizeof((list)[0]))

static __attribute__((noinline)) void NoteProblem(struct LStr*** problems, int line, const char* condition)
{
    char digits[6] = "00000";
    for (int i = 5; i--; line /= 10)
        digits[i] = '0' + line % 10;
    AddText(problems, "\n  line ");
    AddText(problems, digits);
    AddText(problems, ": ");
    AddText(problems, condition);
}
#define ChecksAreDone() (Set_problems(found), found = 0, RunIsDone())

static inline int AreBytes(const void* a, const void* b, int size)
{
    while (size > 0 && ((const char*)a)[size - 1] == ((const char*)b)[size - 1])
        size--;
    return size <= 0;
}
static inline int IsText(struct LStr** text, const char* expected)
{
    const int length = GivenChars(expected).length;
    return TextLength(text) == length && AreBytes(TextStart(text), expected, length);
}

/* A number below the limit, the same ones in each run that begins with the same state. */
static inline unsigned NextBelow(unsigned* state, unsigned limit)
{
    *state = *state * 1664525 + 1013904223;
    return (*state >> 8) % limit;
}

/* An array of these sizes, for routines that read only its sizes. */
#define SIZED(...) (void*)(const int*[]){(const int[]){__VA_ARGS__}}

/* The sizes of an array of 4-byte integers, and its elements: HAS(matrix, 2, 3, 11, 12, 13, 21, 22, 23). */
#define HAS(array, ...) HasWords(array, (const int[]){__VA_ARGS__}, sizeof((const int[]){__VA_ARGS__}))
static inline int HasWords(const void* array, const int* expected, int size) { return array && AreBytes(*(const void* const*)array, expected, size); }
/* The same of DBL numbers, whose sizes come first: HAS_REALS(vector, (3), 1, 2.5, NAN_HERE). A matrix has (2, 3). */
#define EXPAND(...) __VA_ARGS__
#define HAS_REALS(array, sizes, ...) \
    HasReals(array, (const int[]){EXPAND sizes}, sizeof((const int[]){EXPAND sizes}), (const double[]){__VA_ARGS__}, sizeof((const double[]){__VA_ARGS__}) / 8)
#define NAN_HERE __builtin_nan("")
static inline int HasReals(const void* array, const int* sizes, int sizesLength, const double* expected, int count)
{
    const char* data = array ? *(const char* const*)array : 0;
    const double* real = (const double*)(data + 8);  /* behind one size or two */
    if (!data || !AreBytes(data, sizes, sizesLength))
        return 0;
    for (int i = 0; i < count; i++)
        if (real[i] != expected[i] && (real[i] == real[i] || expected[i] == expected[i]))
            return 0;
    return 1;
}
