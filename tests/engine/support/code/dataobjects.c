/* Data behind objects, as program code works on them: by the numbers of the routines and the places in the tables. */
#include "exec/CompiledCode.h"

struct Object { void** table; };
#define CALL(object, slot, type) ((type)((object)->table[slot]))

int RT_ROUTINE(1, 265)(struct Object** array, unsigned index, void* result);
int RT_ROUTINE(1, 266)(struct Object** array, int dimensions, int eltSize, int headerSize, int dimension, int index, int count);
int RT_ROUTINE(1, 267)(int unused, struct Object* source, struct Object** copy);
int RT_ROUTINE(1, 268)(int unused, struct Object* source, void** handle);
int RT_ROUTINE(1, 269)(int unused, void* handle, struct Object** array);
int RT_ROUTINE(1, 270)(unsigned eltSize, unsigned headerSize, struct Object** array, unsigned** count);
int RT_ROUTINE(1, 271)(struct Object* array, double** first);
int RT_ROUTINE(1, 272)(struct Object* array, unsigned dimensions, unsigned* size);
int RT_ROUTINE(1, 283)(struct Object* array, unsigned dimensions, void* specifier);
int RT_ROUTINE(1, 324)(void* typeMap, int index, void* datum, struct Object** object, int resizable);
int RT_ROUTINE(1, 325)(struct Object* object, void* datum);
int RT_ROUTINE(1, 326)(struct Object** object);
int RT_ROUTINE(1, 327)(struct Object* object, void* datum);

/* The line of the first step that went wrong, or 0. */
#define CHECK(condition) if (!(condition)) return __LINE__

int Arrays(void** handle)
{
    struct Object *array = 0, *copy = 0, *other = 0;
    unsigned three = 3, *count = &three, size = 0;
    double *first = 0, value = 0;
    struct { double* first; unsigned size, stride; } specifier;
    CHECK(!RT_ROUTINE(1, 270)(8, 8, &array, &count) && array);
    CHECK(!RT_ROUTINE(1, 272)(array, 1, &size) && size == 3);
    CHECK(RT_ROUTINE(1, 272)(array, 2, &size) == 1);
    CHECK(!RT_ROUTINE(1, 271)(array, &first) && first && first[2] == 0);
    first[2] = 1.5;
    CHECK(!RT_ROUTINE(1, 265)(&array, 2, &value) && value == 1.5);
    CHECK(!RT_ROUTINE(1, 265)(&array, 3, &value) && value == 0);
    CHECK(!RT_ROUTINE(1, 266)(&array, 1, 8, 8, 0, 0, 2));
    CHECK(!RT_ROUTINE(1, 283)(array, 1, &specifier));
    CHECK(specifier.size == 5 && specifier.stride == 8 && specifier.first[4] == 1.5);
    CHECK(!RT_ROUTINE(1, 267)(0, array, &copy) && !RT_ROUTINE(1, 267)(0, array, &copy) && copy != array);
    CHECK(!RT_ROUTINE(1, 326)(&array) && !array);
    CHECK(!RT_ROUTINE(1, 268)(0, copy, handle));
    CHECK(!RT_ROUTINE(1, 265)(&copy, 4, &value) && value == 1.5);
    CHECK(!RT_ROUTINE(1, 269)(0, *handle, &other));
    CHECK(!RT_ROUTINE(1, 272)(other, 1, &size) && size == 5);
    three = 6;
    CHECK(!RT_ROUTINE(1, 270)(8, 8, &other, &count));
    CHECK(!RT_ROUTINE(1, 265)(&other, 4, &value) && value == 1.5);
    three = 0x08000000;
    CHECK(RT_ROUTINE(1, 270)(8, 8, &other, &count) == 2);
    CHECK(!RT_ROUTINE(1, 326)(&copy) && !RT_ROUTINE(1, 326)(&other) && !RT_ROUTINE(1, 326)(&other));
    return 0;
}

/* The map's types are a number of 16 bits and a string. */
int Data(void* typeMap, short* numbers, void** strings)
{
    struct Object *number, *string;
    CHECK(!RT_ROUTINE(1, 324)(typeMap, 0, &numbers[0], &number, 0));
    CHECK(!CALL(number, 7, int (*)(struct Object*, short))(number, -2) && numbers[0] == -2);
    CHECK(!RT_ROUTINE(1, 327)(number, &numbers[1]));
    CHECK(CALL(number, 6, short (*)(struct Object*))(number) == numbers[1]);
    CHECK(!RT_ROUTINE(1, 325)(number, &numbers[2]) && numbers[2] == numbers[1]);

    CHECK(!RT_ROUTINE(1, 324)(typeMap, 1, &strings[0], &string, 1));
    CHECK(!CALL(string, 8, int (*)(struct Object*, const char*, unsigned))(string, "abc", 3));
    CHECK(CALL(string, 1, int (*)(struct Object*))(string) == 2);
    CHECK(!RT_ROUTINE(1, 325)(string, &strings[1]));
    CHECK(strings[0] && strings[1] && strings[0] != strings[1]);
    CHECK(RT_ROUTINE(1, 326)(&string) == 0);
    CHECK(RT_ROUTINE(1, 325)(0, &strings[1]) == 1);
    return 0;
}
