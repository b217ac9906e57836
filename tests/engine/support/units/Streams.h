/* How units use network streams: an end of one, and the elements that go through it. A unit's description has "keep" lines for
   "own StreamRef", "end U32", "reference U32", "place String", and for the elements "word String", "numbers DBL[]" and
   "reading Reading"; "at I32" counts them, and the input "kind" says which of these the stream carries. */
#pragma once
#include "Classes.h"

enum { kReads, kWrites };

static struct Class streamClass;

static int ElementType(void) { return Get_kind() == 0 ? TypeOf_word : Get_kind() == 1 ? TypeOf_numbers : TypeOf_reading; }
static inline void* Element(void) { return Get_kind() == 0 ? (void*)&word : Get_kind() == 1 ? (void*)&numbers : (void*)&reading; }

/* Returns something other than 0 if there is no memory for it. */
static int PutText(struct LStr*** to, const char* text)
{
    int length = 0;
    SetText(to, text);
    while (*to && length < (**to)->cnt && text[length] && (**to)->str[length] == text[length])
        length++;
    return *to && length == (**to)->cnt && !text[length] ? 0 : kNoMemory;
}

/* Makes an end with that address, and opens it. Returns the error, or 0. */
static int OpenEnd(const char* address, unsigned char direction)
{
    static const char kMarks[2], kKind[] = "DataExchange", kName[] = "NetworkStream", kLibrary[] = "Quormex",
                      kOpen[] = "fq_variable_dynamic_DataExchange_TagOpen", kClose[] = "fq_variable_dynamic_VariableObject_TagClose",
                      kLeafClass[] = "fq_variable_dynamic_DataExchange_TagLeafClassForTag";
    unsigned refnum = 0, objectNumber = 0;
    int isError = 0, error;
    reference = end = 0;
    if ((error = PutText(&place, address)) || (error = CreateNetworkEndPointCallback(&place, gDataSpace, ElementType(), TypeOf_own, direction, 4, &isError)))
        return error;
    DescribeClass(&streamClass, kMarks, kKind, kName, kLibrary, kOpen, kClose, kLeafClass);
    error = OpenAddress(&streamClass, *place, TypeOf_own, &refnum, &objectNumber);
    own = reference = refnum;
    end = objectNumber;
    return error ? error : CreateStreamCallback(&objectNumber, gDataSpace, ElementType(), TypeOf_own, &direction, 0, &isError);
}

/* A stopped unit leaves its end of the stream open, and the engine closes it. */
static ResumePoint CloseEnd(int error)
{
    if (reference && !IsStopped())
        GMCloseSesn((void*)reference);
    Set_failed(error);
    return RunIsDone();
}

/* Makes element number i of each kind. Returns something other than 0 if there is no memory for it. */
static inline int Fill(int i)
{
    const char name[] = {'a' + i % 26, '0' + i % 10, 0};
    if (!numbers)
        numbers = (struct DBLArray**)DSNewHClr(8 + 8 * sizeof(double));
    if (!numbers || PutText(&word, name) || PutText(&reading.unit, name))
        return kNoMemory;
    (*numbers)->size[0] = i % 8;
    for (int k = 0; k < i % 8; k++)
        (*numbers)->items[k] = i + k;
    reading.level = i;
    return 0;
}

static int IsName(struct LStr** name, int i) { return name && (*name)->cnt == 2 && (*name)->str[0] == 'a' + i % 26 && (*name)->str[1] == '0' + i % 10; }

static inline int IsRight(int i)
{
    if (Get_kind() == 0)
        return IsName(word, i);
    if (Get_kind() == 2)
        return reading.level == i && IsName(reading.unit, i);
    int right = (numbers ? (*numbers)->size[0] : 0) == i % 8;
    for (int k = 0; right && k < i % 8; k++)
        right = (*numbers)->items[k] == i + k;
    return right;
}
