/* Works on data behind interface objects as programs do: by the engine's routines, and by the slots of the objects' tables. */
#include "exec/CompiledCode.h"
#include "unitfile/Routines.h"

/* Takes arrays, a number and a string through creation, change, copying and release, and checks
   the results on the way. Arrays carries the value 1.5 along, so that a lost or misplaced element
   shows; Data compares what the objects hold with the caller's own variables. CALL takes a
   function from an object's table and casts it, so the type given must fit the slot, and the
   object has to be passed again as the first argument. */
struct Object { void** table; };
#define CALL(object, slot, type) ((type)((object)->table[slot]))

/* Functions that use this return the line of the first failed step, or 0. */
#define CHECK(condition) if (!(condition)) return __LINE__

int Arrays(void** handle)
{
    struct Object *array = 0, *copy = 0, *other = 0;
    /* As count points to three, a later assignment to three changes the size that the next resize
       asks for. */
    unsigned three = 3, *count = &three, size = 0;
    double *first = 0, value = 0;
    struct { double* first; unsigned size, stride; } specifier;
    CHECK(!ResizeArrayInterface(8, 8, &array, &count) && array);
    CHECK(!GetArrayInterfaceDimSize(array, 1, &size) && size == 3);
    CHECK(GetArrayInterfaceDimSize(array, 2, &size) == 1);
    CHECK(!GetArrayInterfaceDataPtr(array, &first) && first && first[2] == 0);
    first[2] = 1.5;
    CHECK(!IndexArrayInterface(&array, 2, &value) && value == 1.5);
    /* Index 3 is just past the end: the call still succeeds, and 0 replaces the 1.5 read before. */
    CHECK(!IndexArrayInterface(&array, 3, &value) && value == 0);
    CHECK(!InsertIntoArrayInterface(&array, 1, 8, 8, 0, 0, 2));
    CHECK(!GetArraySpecifier(array, 1, &specifier));
    /* Two elements were inserted in front, so 3 became 5 and 1.5 moved from index 2 to 4. */
    CHECK(specifier.size == 5 && specifier.stride == 8 && specifier.first[4] == 1.5);
    CHECK(!CopyArrayInterfaceToInterface(0, array, &copy) && !CopyArrayInterfaceToInterface(0, array, &copy) && copy != array);
    CHECK(!ReleaseInterfaceToData(&array) && !array);
    CHECK(!CopyArrayInterfaceToHandle(0, copy, handle));
    CHECK(!IndexArrayInterface(&copy, 4, &value) && value == 1.5);
    CHECK(!CopyArrayHandleToInterface(0, *handle, &other));
    CHECK(!GetArrayInterfaceDimSize(other, 1, &size) && size == 5);
    three = 6;
    CHECK(!ResizeArrayInterface(8, 8, &other, &count));
    CHECK(!IndexArrayInterface(&other, 4, &value) && value == 1.5);
    /* At 8 bytes each, so many elements need 0x40000000 bytes, and the resize has to fail with 2. */
    three = 0x08000000;
    CHECK(ResizeArrayInterface(8, 8, &other, &count) == 2);
    /* The second release of other gets the null that the first one left, and must succeed too. */
    CHECK(!ReleaseInterfaceToData(&copy) && !ReleaseInterfaceToData(&other) && !ReleaseInterfaceToData(&other));
    return 0;
}

/* The map's types are a number of 16 bits and a string. */
int Data(void* typeMap, short* numbers, void** strings)
{
    struct Object *number, *string;
    CHECK(!ConvertJQDataToInterface(typeMap, 0, &numbers[0], &number, 0));
    CHECK(!CALL(number, 7, int (*)(struct Object*, short))(number, -2) && numbers[0] == -2);
    /* From here on the object works on numbers[1], while numbers[0] keeps its -2. */
    CHECK(!SetInterfaceDataPtr(number, &numbers[1]));
    CHECK(CALL(number, 6, short (*)(struct Object*))(number) == numbers[1]);
    CHECK(!ConvertInterfaceToJQData(number, &numbers[2]) && numbers[2] == numbers[1]);

    CHECK(!ConvertJQDataToInterface(typeMap, 1, &strings[0], &string, 1));
    CHECK(!CALL(string, 8, int (*)(struct Object*, const char*, unsigned))(string, "abc", 3));
    CHECK(CALL(string, 1, int (*)(struct Object*))(string) == 2);
    CHECK(!ConvertInterfaceToJQData(string, &strings[1]));
    CHECK(strings[0] && strings[1] && strings[0] != strings[1]);
    CHECK(ReleaseInterfaceToData(&string) == 0);
    CHECK(ConvertInterfaceToJQData(0, &strings[1]) == 1);
    return 0;
}
