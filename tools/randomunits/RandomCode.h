/* Functions by which random units handle values: Count_X adds each byte of a received value to a checksum,
   and Draw_X makes a new value from it. tests/engine/support/RandomModel.h does the same with flattened
   values. */
#pragma once
#include "unitfile/Files.h"
#include "unitfile/Queues.h"
#include "unitfile/References.h"

static inline void CountBytes(unsigned* sum, const void* data, int size)
{
    for (int i = 0; i < size; i++)
        *sum = (*sum ^ ((const unsigned char*)data)[i]) * 16777619u;
}
static inline unsigned DrawNumber(unsigned* seed)  /* a random number of 24 bits */
{
    *seed = *seed * 1664525u + 1013904223u;
    return *seed >> 8;
}

/* For each type X, Count_X adds a value to a checksum. Draw_X makes a random value; the memory for it must be
   filled with zeros. */
#define PLAIN_TYPE(name, Type, drawn)                                                                       \
    static inline void Count_##name(unsigned* sum, const Type* value) { CountBytes(sum, value, sizeof *value); } \
    static inline void Draw_##name(unsigned* seed, Type* value) { *value = (Type)(drawn); }
#define DRAWN_INTEGER ((int)DrawNumber(seed) - 0x800000)
#define DRAWN_REAL (((int)(DrawNumber(seed) & 0xFFFF) - 0x8000) / 4.0)
PLAIN_TYPE(I8, signed char, DRAWN_INTEGER)
PLAIN_TYPE(U8, unsigned char, DRAWN_INTEGER)
PLAIN_TYPE(I16, short, DRAWN_INTEGER)
PLAIN_TYPE(U16, unsigned short, DRAWN_INTEGER)
PLAIN_TYPE(I32, int, DRAWN_INTEGER)
PLAIN_TYPE(U32, unsigned, DRAWN_INTEGER)
PLAIN_TYPE(I64, long long, DRAWN_INTEGER * 1000003ll)
PLAIN_TYPE(U64, unsigned long long, DRAWN_INTEGER * 1000003ll)
PLAIN_TYPE(SGL, float, DRAWN_REAL)
PLAIN_TYPE(DBL, double, DRAWN_REAL)
PLAIN_TYPE(Boolean, unsigned char, DrawNumber(seed) & 1)
PLAIN_TYPE(Mode, unsigned short, DrawNumber(seed) % 3)

static inline void Count_ComplexDBL(unsigned* sum, const struct ComplexDBL* value) { CountBytes(sum, value, sizeof *value); }
static inline void Draw_ComplexDBL(unsigned* seed, struct ComplexDBL* value)
{
    value->real = DRAWN_REAL;
    value->imaginary = DRAWN_REAL;
}
static inline void Count_TimeStamp(unsigned* sum, const struct TimeStamp* value) { CountBytes(sum, value, sizeof *value); }
static inline void Draw_TimeStamp(unsigned* seed, struct TimeStamp* value)
{
    value->seconds = DrawNumber(seed);
    value->fraction = DrawNumber(seed);
}

static inline void Count_String(unsigned* sum, struct LStr** const* text)
{
    const int length = *text ? (**text)->cnt : 0;
    CountBytes(sum, &length, sizeof length);
    if (length)
        CountBytes(sum, (**text)->str, length);
}
static inline void Draw_String(unsigned* seed, struct LStr*** text)
{
    const int length = DrawNumber(seed) % 6;
    if (!length || FlatHandleResize(1, sizeof(struct LStr), text, length, 1))
        return;
    (**text)->cnt = length;
    for (int i = 0; i < length; i++)
        (**text)->str[i] = 'a' + DrawNumber(seed) % 26;
}

/* Types whose values the engine flattens. Each unit keeps a value of them, so that they are among its types. */
static inline void CountFlattened(unsigned* sum, int type, const void* value)
{
    struct LStr** flat = 0;
    if (!FlattenInLStrDSTM(&flat, gDataSpace->typeMap, type, value, 0x10008000, 0, 0, 1, 0))
        CountBytes(sum, (*flat)->str, (*flat)->cnt);
    DSDisposeHandle(flat);
}
#define FLATTENED_TYPES                                                                                       \
    static inline void Count_EXT(unsigned* sum, const double* value) { CountFlattened(sum, TypeOf_anEXT, value); } \
    static inline void Count_Path(unsigned* sum, struct PathRef* const* value)                                \
    {                                                                                                         \
        if (*value)                                                                                           \
            CountFlattened(sum, TypeOf_aPath, value);                                                         \
        else  /* copies of a path that is null are empty ones */                                              \
            CountBytes(sum, "PTH0\0\0\0\4\0\0\0", 12);                                                       \
    }                                                                                                         \
    static inline void Count_Variant(unsigned* sum, struct JqVariant* const* value) { CountFlattened(sum, TypeOf_aVariant, value); } \
    static inline void Draw_EXT(unsigned* seed, double* value) { *value = DRAWN_REAL; }                           \
    static inline void Draw_Path(unsigned* seed, struct PathRef** value)                                      \
    {                                                                                                         \
        char text[] = "/c/aa";                                                                                \
        text[3] += DrawNumber(seed) % 26;                                                                     \
        text[4] += DrawNumber(seed) % 26;                                                                     \
        FTextToPath(text, 5, value);                                                                          \
    }                                                                                                         \
    static inline void Draw_Variant(unsigned* seed, struct JqVariant** value)                                 \
    {                                                                                                         \
        unsigned char drawn = DrawNumber(seed) & 1;                                                           \
        ConvertGDataToJqVariantExec(&drawn, gDataSpace->typeMap, TypeOf_aBoolean, value);                     \
    }

/* An array of a fixed size always has all its elements, and its block has no spare room. */
#define FIXED_ARRAY_TYPE(name, Array, item, Item, dimensions, ...)                                            \
    static inline void Count_##name(unsigned* sum, struct Array** const* array)                               \
    {                                                                                                         \
        const int sizes[] = {__VA_ARGS__};                                                                    \
        int count = 1;                                                                                        \
        CountBytes(sum, (**array)->size, sizeof sizes);                                                       \
        for (int i = 0; i < dimensions; i++)                                                                  \
            count *= sizes[i];                                                                                \
        for (int i = 0; i < count; i++)                                                                       \
            Count_##item(sum, &(**array)->items[i]);                                                          \
    }                                                                                                         \
    static inline void Draw_##name(unsigned* seed, struct Array*** array)                                     \
    {                                                                                                         \
        const int sizes[] = {__VA_ARGS__};                                                                    \
        int count = 1;                                                                                        \
        for (int i = 0; i < dimensions; i++)                                                                  \
            count *= sizes[i];                                                                                \
        if (FlatHandleResize(1, 0, array, __builtin_offsetof(struct Array, items) + count * sizeof(Item), 1)) \
            return;                                                                                           \
        memcpy((**array)->size, sizes, sizeof sizes);                                                         \
        memset((**array)->items, 0, count * sizeof(Item));                                                    \
        for (int i = 0; i < count; i++)                                                                       \
            Draw_##item(seed, &(**array)->items[i]);                                                          \
    }

/* Counts an array that the code gets as a view. */
#define COUNT_VIEW(item, dimensions, sum, from)                                                               \
    {                                                                                                         \
        __typeof__(from) view = from;                                                                         \
        int count = 1;                                                                                        \
        for (int i = 0; i < dimensions; i++) {                                                                \
            CountBytes(sum, &view->of[i].size, sizeof(int));                                                  \
            count *= view->of[i].size;                                                                        \
        }                                                                                                     \
        for (int i = 0; i < count; i++) {                                                                     \
            int left = i, place = 0;                                                                          \
            for (int j = dimensions; j-- > 0; left /= view->of[j].size)                                       \
                place += left % view->of[j].size * view->of[j].stride;                                        \
            Count_##item(sum, (void*)((char*)view->items + place));                                           \
        }                                                                                                     \
    }

/* One in four random arrays is empty. */
#define ARRAY_TYPE(name, Array, item, Item, dimensions)                                                       \
    static inline void Count_##name(unsigned* sum, struct Array** const* array)                                \
    {                                                                                                         \
        int count = 1;                                                                                        \
        for (int i = 0; i < dimensions; i++) {                                                                \
            const int size = *array ? (**array)->size[i] : 0;                                                 \
            CountBytes(sum, &size, sizeof size);                                                              \
            count *= size;                                                                                    \
        }                                                                                                     \
        for (int i = 0; i < count; i++)                                                                       \
            Count_##item(sum, &(**array)->items[i]);                                                          \
    }                                                                                                         \
    static inline void Draw_##name(unsigned* seed, struct Array*** array)                                      \
    {                                                                                                         \
        int sizes[dimensions], count = 1;                                                                     \
        if (DrawNumber(seed) % 4 == 0)                                                                        \
            return;                                                                                           \
        for (int i = 0; i < dimensions; i++)                                                                  \
            count *= sizes[i] = 1 + DrawNumber(seed) % 3;                                                     \
        if (FlatHandleResize(sizeof(Item), __builtin_offsetof(struct Array, items), array, count, 1))         \
            return;                                                                                           \
        for (int i = 0; i < dimensions; i++)                                                                  \
            (**array)->size[i] = sizes[i];                                                                    \
        memset((**array)->items, 0, count * sizeof(Item));                                                    \
        for (int i = 0; i < count; i++)                                                                       \
            Draw_##item(seed, &(**array)->items[i]);                                                          \
    }

/* Replaces a value by a new random one. name is the terminal or kept value whose type the value has. */
#define RENEW(name, type, seed, place)                      \
    {                                                       \
        __typeof__(place) renewed = place;                  \
        FreeValue(TypeOf_##name, renewed, sizeof *renewed); \
        memset(renewed, 0, sizeof *renewed);                \
        Draw_##type(seed, renewed);                         \
    }
#define COUNT(type, sum, from)          \
    {                                   \
        __typeof__(from) counted = from; \
        Count_##type(sum, &counted);    \
    }

/* Gives an array the element, if it lacks it. */
#define REACH(array, index)                   \
    if (!(array) || (*array)->size[0] <= index) \
        ResizeArray(&array, index + 1);

/* Texts that are added to themselves again and again would soon take all memory. */
#define ADD(to, from, added)                          \
    if (TextLength(to) + TextLength(from) > kLongest) \
        SetText(&to, "");                             \
    else                                              \
        added;
enum { kLongest = 100 };

/* Passes a value, or a part of one, through a queue. */
#define PASS(place, from)                                                                    \
    static ResumePoint Sent_##place(struct QElement* element)                                \
    {                                                                                        \
        return Dequeue(q##place, &p##place, kForEver, 0, Passed_##place);                    \
    }                                                                                        \
    static ResumePoint Pass_##place(struct QElement* element)                                \
    {                                                                                        \
        q##place = NewQueue(TypeOf_p##place, 1);                                             \
        return Enqueue(q##place, &from, kForEver, 0, Sent_##place, Sent_##place);            \
    }

/* The steps by which one clump passes values to another one. */
#define SEND(place, sum, type, count, next, end)                                                              \
    static ResumePoint Step_##place(struct QElement* element);                                                \
    static ResumePoint Sent_##place(struct QElement* element)                                                 \
    {                                                                                                         \
        return IsStopped() ? end(element) : ++sentCount < count ? Step_##place(element) : next(element);      \
    }                                                                                                         \
    static ResumePoint Again_##place(struct QElement* element)                                                \
    {                                                                                                         \
        if (IsStopped())                                                                                      \
            return end(element);                                                                              \
        return Enqueue(pipe, &sent, kForEver, (struct QueueWait*)sender, Again_##place, Sent_##place);        \
    }                                                                                                         \
    static ResumePoint Step_##place(struct QElement* element)                                                 \
    {                                                                                                         \
        if (!sender)                                                                                          \
            sender = (unsigned)NewQueueWait(QueueWasFull);                                                    \
        RENEW(sent, type, &sum, &sent)                                                                        \
        return Again_##place(element);                                                                        \
    }
#define RECEIVE(place, sum, type, count, next, end)                                                           \
    static ResumePoint Step_##place(struct QElement* element);                                                \
    static ResumePoint Taken_##place(struct QElement* element)                                                \
    {                                                                                                         \
        if (IsStopped())                                                                                      \
            return end(element);                                                                              \
        COUNT(type, &sum, taken)                                                                              \
        return ++takenCount < count ? Step_##place(element) : next(element);                                  \
    }                                                                                                         \
    static ResumePoint Step_##place(struct QElement* element)                                                 \
    {                                                                                                         \
        if (IsStopped())                                                                                      \
            return end(element);                                                                              \
        if (!taker)                                                                                           \
            taker = (unsigned)NewQueueWait(QueueWasEmpty);                                                    \
        return Dequeue(pipe, &taken, kForEver, (struct QueueWait*)taker, Taken_##place);                      \
    }
#define ANNOUNCE(place, sum, type, count, next, end)                                                          \
    static ResumePoint Step_##place(struct QElement* element)                                                 \
    {                                                                                                         \
        if (IsStopped())                                                                                      \
            return end(element);                                                                              \
        RENEW(sent, type, &sum, &sent)                                                                        \
        SetOccurrence(pipe);                                                                                  \
        return next(element);                                                                                 \
    }
#define AWAIT(place, sum, type, count, next, end)                                                             \
    static ResumePoint Heard_##place(struct QElement* element)                                                \
    {                                                                                                         \
        if (IsStopped())                                                                                      \
            return end(element);                                                                              \
        COUNT(type, &sum, sent)                                                                               \
        return next(element);                                                                                 \
    }                                                                                                         \
    static ResumePoint Step_##place(struct QElement* element)                                                 \
    {                                                                                                         \
        return IsStopped() ? end(element) : WaitFor(NewWaiter(pipe), kForEver, Heard_##place);                \
    }
