/*
 * Checks array operations on random input: rotating, reversing, inserting, deleting and
 * transposing. Elements get bytes worked out from their number, so the tests can work out which
 * content to expect at a place after an operation. Turn uses the plain memory that Main makes,
 * while InsertAndDelete and Transpose use the handle table, which Make fills anew. Main has to set
 * random before the tests, as their draws go through it.
 */
#include "Checks.h"
#include "juggles.h"

enum { kMostDims = 4, kRoom = 20000 };

#define Below(limit) NextBelow(&random, limit)

/* The initial value of each byte of an element, by the element's number. */
static unsigned char ByteOf(int number, int byte) { return (unsigned char)((unsigned)(number * 31 + byte * 7 + 3) * 2654435761u >> 20); }
static int IsElement(const unsigned char* at, int number, int size)
{
    while (size-- > 0)
        if (at[size] != ByteOf(number, size))
            return 0;
    return 1;
}
static int IsZero(const unsigned char* at, int size)
{
    while (size-- > 0)
        if (at[size])
            return 0;
    return 1;
}
static void Number(unsigned char* at, int count, int size)
{
    for (int i = 0; i < count; i++)
        for (int byte = 0; byte < size; byte++)
            *at++ = ByteOf(i, byte);
}

static void Turn(unsigned char* memory)
{
    static const short sizes[] = {1, 2, 3, 4, 6, 8, 16, 100, 400};
    /* Count is limited to half of the memory: a size of 400 gives 20000 / 2 / 400 = 25 as the
       limit, while a size of 1 is held to 3000. The shift may be negative or larger than count. */
    const int size = sizes[Below(COUNT_OF(sizes))], count = Below(kRoom / 2 / size < 3000 ? kRoom / 2 / size : 3000), shift = (int)Below(7000) - 3500;
    int isRight = 1;
    Number(memory, count, size);
    RotateArray(shift, count, memory, size);
    /* Element i moves on by shift. A remainder in C keeps the sign, so count is added: with count
       5, shift -3 and i 1, -2 + 5 gives place 3. For a count of 0 the loop doesn't run, so nothing
       is divided by 0. */
    for (int i = 0; i < count; i++)
        isRight &= IsElement(memory + ((i + shift) % count + count) % count * size, i, size);
    CHECK(isRight);
    Number(memory, count, size);
    ReverseArray(count, memory, size);
    for (int i = 0; i < count; i++)
        isRight &= IsElement(memory + (count - 1 - i) * size, i, size);
    CHECK(isRight);
    /* Pieces and their gaps of 4 or 8 bytes must fit into the bytes used above: 10 elements of
       size 4 with a step of 8 leave 5 pieces. */
    const int step = size + 4 * (1 + Below(2)), fewer = count * size / step;  /* every other piece of the same memory */
    const struct { void* first; int count, stride; } view = {memory, fewer, step};
    for (int i = 0; i < fewer; i++)
        for (int byte = 0; byte < step; byte++)
            memory[i * step + byte] = byte < size ? ByteOf(i, byte) : 0xEE;
    RotateSubArray(shift, &view, size);
    /* The rotation must leave the gaps alone, so the byte right behind a piece is looked at too. */
    for (int i = 0; i < fewer; i++)
        isRight &= IsElement(memory + ((i + shift) % fewer + fewer) % fewer * step, i, size) && memory[i * step + size] == 0xEE;
    CHECK(isRight);
}

struct Shape { int count, dims[kMostDims]; };
static int CountOf(const struct Shape* shape)
{
    int all = 1;
    for (int i = 0; i < shape->count; i++)
        all *= shape->dims[i];
    return all;
}
static struct Shape AnyShape(int least)
{
    struct Shape shape = {1 + Below(kMostDims), {0}};
    for (int i = 0; i < shape.count; i++)
        shape.dims[i] = least + Below(5);
    return shape;
}
/* Makes an array of that shape, whose elements are numbered. The handle's type doesn't matter, because the elements contain no handles. */
static void Make(struct Shape shape, int size, int header)
{
    FreeValue(TypeOf_table, &table, sizeof table);
    int* const sizes = shape.dims;
    CHECK(!FlatHandleResize(1, 0, &table, header + CountOf(&shape) * size, 1));
    memcpy(*table, sizes, 4 * shape.count);
    Number((unsigned char*)*table + header, CountOf(&shape), size);
}
/* The place of an element along one dimension, and its number without that dimension's part from there on. */
static int PlaceAlong(const struct Shape* shape, int dimension, int number, int* inner, int* outer)
{
    /* One step along the dimension passes width elements. In a shape of 2 by 3 by 4, number 17
       along dimension 1 has width 4, inner 1, outer 1 and place 1. */
    int width = 1;
    for (int i = dimension + 1; i < shape->count; i++)
        width *= shape->dims[i];
    *inner = number % width;
    *outer = number / width / shape->dims[dimension];
    return number / width % shape->dims[dimension];
}
/* Undoes PlaceAlong: in the same shape, place 1, inner 1 and outer 1 give (1 * 3 + 1) * 4 + 1 =
   17. */
static int NumberAt(const struct Shape* shape, int dimension, int place, int inner, int outer)
{
    int width = 1;
    for (int i = dimension + 1; i < shape->count; i++)
        width *= shape->dims[i];
    return (outer * shape->dims[dimension] + place) * width + inner;
}

static void InsertAndDelete(void)
{
    static const short elementSizes[] = {1, 2, 4, 8, 12, 16};
    const struct Shape before = AnyShape(1);
    /* Elements whose size is a multiple of 8 start at a multiple of 8, so three sizes take 16
       bytes instead of 12. */
    const int size = elementSizes[Below(COUNT_OF(elementSizes))], header = size % 8 ? 4 * before.count : (4 * before.count + 7) & ~7;
    /* The index may equal the old size, which inserts behind the last place. */
    const int dimension = Below(before.count), index = Below(before.dims[dimension] + 1), more = 1 + Below(3);
    struct Shape after = before;
    after.dims[dimension] += more;
    int isRight = 1, inner, outer;
    Make(before, size, header);
    CHECK(!InsertIntoArray(&table, before.count, size, header, dimension, index, more) && AreBytes(*table, after.dims, 4 * after.count));
    for (int i = 0; i < CountOf(&after); i++) {
        const unsigned char* const at = (unsigned char*)*table + header + i * size;
        const int place = PlaceAlong(&after, dimension, i, &inner, &outer);
        /* Inserted places must be 0, and those behind them have moved: with index 1 and more 2,
           place 3 holds what was at place 1. */
        isRight &= place >= index && place < index + more ? IsZero(at, size) : IsElement(at, NumberAt(&before, dimension, place < index ? place : place - more, inner, outer), size);
    }
    CHECK(isRight);

    /* The larger array is numbered anew, so the deletion is checked apart from the insertion. */
    Make(after, size, header);
    FreeValue(TypeOf_cut, &cut, sizeof cut);
    /* A slice is a single place whose cut part loses the dimension, so it needs an array of at
       least two. */
    const int isSlice = before.count > 1 && Below(2), gone = isSlice ? 1 : more, cutDims = before.count - isSlice;
    /* Moves the place back so that the part ends within the array: of 5 places, deleting 3 from
       index 4 starts at 2. */
    const int cutHeader = size % 8 ? 4 * cutDims : (4 * cutDims + 7) & ~7, place = index < after.dims[dimension] - gone ? index : after.dims[dimension] - gone;
    struct Shape left = after, part = after;
    left.dims[dimension] -= gone;
    /* For a slice this keeps a dimension of 1 that the cut array lacks, which doesn't alter the
       order of the elements. */
    part.dims[dimension] = gone;
    /* Both counts of dimensions share one argument: 3 and 2 make 0x30002. */
    CHECK(!DeleteFromArray(&table, -1, &table, before.count << 16 | cutDims, size, header, dimension, place, gone, cutHeader, &cut, MAP, TypeOf_table));
    for (int i = 0; i < CountOf(&left); i++) {
        const int at = PlaceAlong(&left, dimension, i, &inner, &outer);
        isRight &= IsElement((unsigned char*)*table + header + i * size, NumberAt(&after, dimension, at < place ? at : at + gone, inner, outer), size);
    }
    CHECK(isRight && AreBytes(*table, left.dims, 4 * left.count));
    for (int i = 0; i < CountOf(&part); i++) {
        const int at = PlaceAlong(&part, dimension, i, &inner, &outer);
        isRight &= IsElement((unsigned char*)*cut + cutHeader + i * size, NumberAt(&after, dimension, at + place, inner, outer), size);
    }
    CHECK(isRight);
}

static void Transpose(void)
{
    static const short sizes[] = {1, 2, 3, 4, 6, 8, 16};
    const struct Shape shape = {2, {1 + Below(20), 1 + Below(20)}};
    const int size = sizes[Below(COUNT_OF(sizes))], rows = shape.dims[0], columns = shape.dims[1];
    int isRight = 1;
    Make(shape, size, 8);
    CHECK(!TransposeArray(table, size) && ((int*)*table)[0] == columns && ((int*)*table)[1] == rows);
    /* In 2 rows by 3 columns, row 0, column 2 has number 2 and must arrive at 2 * 2 + 0 = 4. */
    for (int row = 0; row < rows; row++)
        for (int column = 0; column < columns; column++)
            isRight &= IsElement((unsigned char*)*table + 8 + (column * rows + row) * size, row * columns + column, size);
    CHECK(isRight);
}

ResumePoint Main(struct QElement* element)
{
    unsigned char* const memory = DSNewPClr(kRoom);
    random = Get_seed();
    for (int i = 0; i < Get_rounds() && !found; i++) {
        Turn(memory);
        InsertAndDelete();
        Transpose();
    }
    DSDisposePtr(memory);
    return ChecksAreDone();
}
