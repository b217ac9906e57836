#include "Checks.h"
#include "wraps.h"

enum { kBadArgument = 1, kDamagedGuard = 1516, kText = 52, kGuard = 1 };

static void SetNumbers(struct I32Array*** to, int count)
{
    CHECK(!FlatVectorResize(4, 4, to, SIZED(count)));
    for (int i = 0; i < count; i++)
        (**to)->items[i] = i + 1;
}

static void ResizeObjects(void)
{
    void *array = 0, *copy = 0, *sizes = 0, *texts = 0;
    struct { char* first; int size, stride; } specifier;
    char* first = 0;
    int size = 0;
    long long element = 0;
    SetNumbers(&numbers, 2);
    SetNumbers(&others, 5);
    CHECK(!CopyArrayHandleToInterface(0, numbers, &array) && !ConvertJQDataToInterface(MAP, TypeOf_others, &others, &sizes, 1));
    CHECK(!ResizeArrayInterface(4, 4, &array, SIZED(3)) && !GetArrayInterfaceDimSize(array, 1, &size) && size == 3);
    CHECK(!FlatArrayInterfaceResize(&array, sizes) && !GetArrayInterfaceDimSize(array, 1, &size) && size == 5);
    CHECK(FlatArrayInterfaceResize(0, sizes) == kBadArgument);
    CHECK(!IndexArrayInterface(&array, 1, &element) && element >> 32 == 2);
    CHECK(!InsertIntoArrayInterface(&array, 1, 4, 4, 0, 1, 1) && !GetArraySpecifier(array, 1, &specifier) && specifier.size == 6 && specifier.stride == 4);
    CHECK(!GetArrayInterfaceDataPtr(array, &first) && first == specifier.first && ((int*)first)[2] == 2);
    CHECK(!CopyArrayInterfaceToInterface(0, array, &copy) && !CopyArrayInterfaceToHandle(0, copy, &numbers) && HAS(numbers, 6, 1, 0, 2, 0, 0, 0));

    CHECK(!CopyArrayHandleToInterface(0, 0, &texts) && !ArrayInterfaceResizeDSTM(MAP, TypeOf_word, 1, &texts, sizes));
    CHECK(!CopyArrayInterfaceToHandle(0, texts, &words) && (*words)->size[0] == 5 && !TextLength((*words)->items[4]));
    CHECK(!ArrayInterfaceResizeDSTM(MAP, TypeOf_word, 1, &texts, 0) && !GetArrayInterfaceDimSize(texts, 1, &size) && !size);

    CHECK(!SetInterfaceDataPtr(sizes, &numbers) && !GetArrayInterfaceDimSize(sizes, 1, &size) && size == 6);
    CHECK(!ConvertInterfaceToJQData(sizes, &others) && HAS(others, 6, 1, 0, 2, 0, 0, 0) && others != numbers);
    CHECK(!ReleaseInterfaceToData(&array) && !array && !ReleaseInterfaceToData(&copy) && !ReleaseInterfaceToData(&texts));
}

/* Values that are longer than the array are cut off; shorter ones are filled up with zeros. */
static void CopyIntoFixedSizes(void)
{
    SetNumbers(&numbers, 6);
    CHECK(!CopyArrayFixedSizeDSTM(MAP, TypeOf_four, &four, TypeOf_numbers, &numbers) && HAS(four, 4, 1, 2, 3, 4));
    CHECK(!CopyArrayFixedSizeDSTM(MAP, TypeOf_three, &three, TypeOf_four, &four) && HAS(three, 3, 1, 2, 3));
    SetNumbers(&others, 4);
    CHECK(!CopyArrayFixedSizeDSTM(MAP, TypeOf_others, &others, TypeOf_three, &three) && HAS(others, 4, 1, 2, 3, 0));
    SetNumbers(&numbers, 1);
    CHECK(!CopyArrayFixedSizeDSTM(MAP, TypeOf_four, &four, TypeOf_numbers, &numbers) && HAS(four, 4, 1, 0, 0, 0));
}

static void GuardBuffers(void)
{
    SetText(&word, "pump");
    CHECK(!ExtFuncParamSizeWrapper(word, &buffer, 0, 4, 1, kText, kGuard) && AreBytes((*buffer)->str, "pump", 5));
    CHECK(!ExtFuncParamCheckGuardWrapper(&buffer, 0, 4, 1));
    (*buffer)->str[5] = 0;  /* the function writes one byte too many */
    CHECK(ExtFuncParamCheckGuardWrapper(&buffer, 0, 4, 1) == kDamagedGuard);
    FreeValue(TypeOf_buffer, &buffer, sizeof buffer);
}

ResumePoint Main(struct QElement* element)
{
    ResizeObjects();
    CopyIntoFixedSizes();
    GuardBuffers();
    return ChecksAreDone();
}
