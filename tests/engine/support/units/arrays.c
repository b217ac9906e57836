/*
 * Checks the array operations on small arrays whose results can be worked out by hand. SetNumbers
 * and SetTable fill shared arrays with values that show their position, and the steps change these
 * and compare sizes and contents. Vectors start with one size and tables with two, which is why
 * calls on 4-byte elements pass 4 or 8 as the offset of the data. Main keeps a fixed order, as
 * Copy needs the words that Reorder leaves.
 */
#include "Checks.h"
#include "arrays.h"

enum { kBadArgument = 1, kNoRoom = 2, kNone = -1 };

static void SetNumbers(struct I32Array*** to, int count)
{
    /* Only room and size are made here; the loop below gives each element its value. */
    CHECK(!FlatVectorResize(4, 4, to, SIZED(count)));
    for (int i = 0; i < count; i++)
        (**to)->items[i] = i + 1;
}
static void SetTable(int rows, int columns)  /* 11, 12 ... 21, 22 ... */
{
    int sizes[] = {rows, columns}, zero = 0;
    CHECK(!InitArray(MAP, TypeOf_number, &zero, &table, 2, sizes));
    for (int i = 0; i < rows * columns; i++)
        (*table)->items[i] = 10 * (i / columns + 1) + i % columns + 1;
}

static void Make(void)
{
    /* One array serves two calls: the vector uses the 3, the table starts at the -1. A negative
       size counts as 0 and is also corrected in the caller's array. */
    int sizes[] = {3, -1, 4};
    number = 7;
    CHECK(!InitArray(MAP, TypeOf_number, &number, &numbers, 1, sizes) && HAS(numbers, 3, 7, 7, 7));
    CHECK(!InitArray(MAP, TypeOf_number, &number, &table, 2, sizes + 1) && HAS(table, 0, 4) && !sizes[1]);
    sizes[1] = 2;
    CHECK(!InitArray(MAP, TypeOf_number, 0, &table, -2, sizes) && HAS(table, 3, 2));
    SetText(&word, "ho");
    CHECK(!InitArray(MAP, TypeOf_word, &word, &words, 1, sizes));
    /* Each element has its own copy of the text, not the handle of word. */
    CHECK((*words)->size[0] == 3 && IsText((*words)->items[2], "ho") && (*words)->items[2] != word);
    sizes[0] = 40000, sizes[1] = 40000;
    /* 1.6 billion elements of 4 bytes need 6.4 billion bytes, more than 32 bits can count. */
    CHECK(InitArray(MAP, TypeOf_number, &number, &table, 2, sizes) == kNoRoom);
    sizes[0] = 0;
    /* An empty array may be a null handle or have size 0, so both are accepted. */
    CHECK(!InitArray(MAP, TypeOf_number, &number, &numbers, 1, sizes) && (!numbers || !(*numbers)->size[0]));
}

static void Resize(void)
{
    SetNumbers(&numbers, 3);
    SetNumbers(&others, 5);
    /* others lends only its size: the old 1, 2, 3 stay and the new places are 0, not 4 and 5. */
    CHECK(!VectorResizeRT(MAP, TypeOf_number, &numbers, others) && HAS(numbers, 5, 1, 2, 3, 0, 0));
    CHECK(!VectorResizeRT(MAP, TypeOf_number, &numbers, 0) && (!numbers || !(*numbers)->size[0]));
    SetTable(2, 3);
    FreeValue(TypeOf_turned, &turned, sizeof turned);
    /* Only the shape of table is taken over, so all six elements are 0. */
    CHECK(!FlatArrayResize(4, 8, 2, &turned, table) && HAS(turned, 2, 3, 0, 0, 0, 0, 0, 0));
    SetTable(0, 5);
    CHECK(!FlatArrayResize(4, 8, 2, &turned, table) && HAS(turned, 0, 5));
    CHECK(!FlatArrayResize(4, 8, 2, &turned, 0) && HAS(turned, 0, 0));
    SetTable(1, 2);
    CHECK(!ArrayResizeDSTM(MAP, TypeOf_word, 2, &cells, table) && (*cells)->size[0] == 1 && (*cells)->size[1] == 2);
    SetText(&(*cells)->items[1], "kept");
    SetTable(1, 3);
    /* Growing the row from 2 to 3 keeps the text that was there and adds an empty one. */
    CHECK(!ArrayResizeDSTM(MAP, TypeOf_word, 2, &cells, table) && IsText((*cells)->items[1], "kept") && !TextLength((*cells)->items[2]));
    /* The call makes room but the caller sets the size, as the assignments after it do. */
    CHECK(!SetArraySizeDSTM(MAP, TypeOf_word, 1, &more, 4, 0) && (*more)->size[0] != 77);
    (*more)->size[0] = 4;
    SetText(&(*more)->items[3], "cut off");
    CHECK(!SetArraySizeDSTM(MAP, TypeOf_word, 1, &more, 2, 0));
    (*more)->size[0] = 2;
    CHECK(!SetArraySizeDSTM(MAP, TypeOf_word, 1, &more, 0, 0) && (!more || !(*more)->size[0]));
    CHECK(!SetArraySzAndInflateNewEltDSTM(MAP, TypeOf_word, 1, &more, 2));
    (*more)->size[0] = 2;
    CHECK(!TextLength((*more)->items[1]));
    int overflow = 0;
    const int sizes[] = {3, 4, 5}, many[] = {40000, 40000};
    /* On overflow the count is 0, the same as for an empty array, so only the flag tells the two
       apart. */
    CHECK(NArrayElts(3, sizes, &overflow) == 60 && !overflow && !NArrayElts(2, many, &overflow) && overflow);
}

static void Reshape(void)
{
    int sizes[] = {2, 2};
    SetNumbers(&numbers, 6);
    CHECK(!ReshapeArray(MAP, TypeOf_number, &numbers, &table, 1, 2, sizes) && HAS(table, 2, 2, 1, 2, 3, 4));
    sizes[1] = 5;
    /* Ten places for six numbers: the missing four are filled with 0. */
    CHECK(!ReshapeArray(MAP, TypeOf_number, &numbers, &table, 1, 2, sizes) && HAS(table, 2, 5, 1, 2, 3, 4, 5, 6, 0, 0, 0, 0));
    sizes[0] = 0, sizes[1] = 3;
    CHECK(!ReshapeArray(MAP, TypeOf_number, &numbers, &table, 1, 2, sizes) && !table);
    SetTable(3, 4);
    /* dims holds pairs of count and distance in bytes: 3 rows 16 bytes apart, 2 columns 8 bytes
       apart. Starting at item 1, this picks 12, 14, 22, 24, 32, 34. */
    struct { void* first; int dims[4]; } view = {&(*table)->items[1], {3, 16, 2, 8}};  /* every other column */
    CHECK(NSubArrayElts(2, view.dims, 0) == 6);
    sizes[0] = 6;
    CHECK(!ReshapeSubArray(MAP, TypeOf_number, &view, &numbers, 2, 1, sizes) && HAS(numbers, 6, 12, 14, 22, 24, 32, 34));
    SetText(&word, "a");
    sizes[0] = 3;
    CHECK(!InitArray(MAP, TypeOf_word, &word, &words, 1, sizes));
    sizes[0] = 4;
    CHECK(!ReshapeArray(MAP, TypeOf_word, &words, &more, 1, 1, sizes) && IsText((*more)->items[2], "a") && !TextLength((*more)->items[3]));
    sizes[0] = 1;
    /* Source and target are the same array here, so it is cut in place. */
    CHECK(!ReshapeArray(MAP, TypeOf_word, &more, &more, 1, 1, sizes) && (*more)->size[0] == 1 && IsText((*more)->items[0], "a"));
}

static void InsertAndDelete(void)
{
    SetTable(3, 2);
    /* The last three arguments are dimension, index and count: two empty rows go in before row 1. */
    CHECK(!InsertIntoArray(&table, 2, 4, 8, 0, 1, 2) && HAS(table, 5, 2, 11, 12, 0, 0, 0, 0, 21, 22, 31, 32));
    SetTable(2, 2);
    CHECK(!InsertIntoArray(&table, 2, 4, 8, 1, 2, 1) && HAS(table, 2, 3, 11, 12, 0, 21, 22, 0));
    /* Index 2 would append to the two rows; 3 leaves a gap and is refused without touching the
       table. */
    CHECK(InsertIntoArray(&table, 2, 4, 8, 0, 3, 1) == kBadArgument && HAS(table, 2, 3));
    CHECK(!DeflateDataDSTM(MAP, TypeOf_numbers, &numbers, &numbers + 1) || !numbers);
    /* A null array counts as empty, so index 1 is out of range while index 0 works. */
    CHECK(InsertIntoArray(&numbers, 1, 4, 4, 0, 1, 1) == kBadArgument && !numbers);
    CHECK(!InsertIntoArray(&numbers, 1, 4, 4, 0, 0, 2) && HAS(numbers, 2, 0, 0));
    for (int i = 2; i < 100; i++) {
        /* Each index equals the current size, so this appends, and the checks after the loop show
           that the elements survive the growth. */
        CHECK(!InsertIntoArray(&numbers, 1, 4, 4, 0, i, 1));
        (*numbers)->items[i] = i;
    }
    CHECK((*numbers)->size[0] == 100 && (*numbers)->items[99] == 99 && (*numbers)->items[50] == 50);

    /* left starts with the expected size. Only the part of a cut that overlaps 1 to 5 is removed:
       index -1 with length 3 covers places -1 to 1 and takes 1 and 2, index 4 with length 5 takes
       just the 5, and index 5 takes nothing. */
    static const struct { int index, length, left[6]; } cuts[] = {
        {-1, 3, {3, 3, 4, 5}}, {4, 5, {4, 1, 2, 3, 4}}, {5, 1, {5, 1, 2, 3, 4, 5}}, {1, 2, {3, 1, 4, 5}}};
    /* The upper half is the number of dimensions of the array, the lower half that of the removed
       part. It is 0 below, where a single element goes to number. */
    const int vector = 1 << 16 | 1, row = 2 << 16 | 1;
    for (int i = 0; i < COUNT_OF(cuts); i++) {
        SetNumbers(&numbers, 5);
        CHECK(!DeleteFromArray(&numbers, kNone, &numbers, vector, 4, 4, 0, cuts[i].index, cuts[i].length, 0, 0, MAP, TypeOf_numbers));
        CHECK(HasWords(numbers, cuts[i].left, 4 + 4 * cuts[i].left[0]));
    }
    SetNumbers(&numbers, 5);
    CHECK(!DeleteFromArray(&numbers, kNone, &numbers, vector, 4, 4, 0, 1, 3, 4, &part, MAP, TypeOf_numbers) && HAS(numbers, 2, 1, 5) && HAS(part, 3, 2, 3, 4));
    CHECK(!DeleteFromArray(&numbers, kNone, &numbers, 1 << 16, 4, 4, 0, 1, 1, 0, &number, MAP, TypeOf_numbers) && HAS(numbers, 1, 1) && number == 5);
    /* One element is left, so index 1 is out of range. Unlike the cuts above, removing a single
       element reports this, and number keeps its 5. */
    CHECK(DeleteFromArray(&numbers, kNone, &numbers, 1 << 16, 4, 4, 0, 1, 1, 0, &number, MAP, TypeOf_numbers) == kBadArgument && number == 5);
    SetTable(3, 4);
    CHECK(!DeleteFromArray(&table, kNone, &table, row, 4, 8, 1, 1, 1, 4, &part, MAP, TypeOf_table));
    /* Cutting along dimension 1 takes a column, so one element leaves each row and part has as
       many elements as there are rows. */
    CHECK(HAS(table, 3, 3, 11, 13, 14, 21, 23, 24, 31, 33, 34) && HAS(part, 3, 12, 22, 32));
    int three = 3;
    SetText(&word, "gone");
    CHECK(!InitArray(MAP, TypeOf_word, &word, &words, 1, &three));
    CHECK(!DeleteFromArray(&words, TypeOf_words, &words, vector, 4, 4, 0, 0, 2, 0, 0, MAP, TypeOf_words) && (*words)->size[0] == 1 && IsText((*words)->items[0], "gone"));
}

static int CompareNumbers(const int* a, const int* b) { return *a < *b ? -1 : *a > *b; }

static void Reorder(void)
{
    /* Positive shifts go to the right, and whole turns drop out: 7 acts like 2, -5 like 0, and 4
       like -1. */
    static const struct { int shift, after[5]; } turns[] = {
        {1, {5, 1, 2, 3, 4}}, {-1, {2, 3, 4, 5, 1}}, {7, {4, 5, 1, 2, 3}}, {-5, {1, 2, 3, 4, 5}}, {4, {2, 3, 4, 5, 1}}};
    for (int i = 0; i < COUNT_OF(turns); i++) {
        SetNumbers(&numbers, 5);
        RotateArray(turns[i].shift, 5, (*numbers)->items, 4);
        CHECK(AreBytes((*numbers)->items, turns[i].after, 20));
    }
    SetNumbers(&numbers, 5);
    ReverseArray(5, (*numbers)->items, 4);
    CHECK(HAS(numbers, 5, 5, 4, 3, 2, 1));
    /* A stride of 8 bytes picks every other number, 5, 3 and 1. Turned by one they are 1, 5, 3,
       while 4 and 2 stay in place. */
    const struct { void* first; int count, stride; } odd = {(*numbers)->items, 3, 8};
    RotateSubArray(1, &odd, 4);
    CHECK(HAS(numbers, 5, 1, 4, 5, 2, 3));
    QSort2((*numbers)->items, 5, 4, 4, CompareNumbers);
    CHECK(HAS(numbers, 5, 1, 2, 3, 4, 5));
    int place = 2;
    number = 9;
    VectorSwapReplaceElt((*numbers)->items, 4, 4, 5, &place, &number);
    /* 9 goes in at place 2 and the 3 that was there comes out in number. */
    CHECK(HAS(numbers, 5, 1, 2, 9, 4, 5) && number == 3 && place == 2);
    place = 5;
    VectorSwapReplaceElt((*numbers)->items, 4, 4, 5, &place, &number);
    /* Place 5 is past the end: nothing is swapped, and place becomes -1 to say so. */
    CHECK(HAS(numbers, 5, 1, 2, 9, 4, 5) && number == 3 && place == -1);
    SetTable(2, 3);
    CHECK(!TransposeArray(table, 4) && HAS(table, 3, 2, 11, 21, 12, 22, 13, 23));
    int two = 2;
    SetText(&word, "");
    CHECK(!InitArray(MAP, TypeOf_word, &word, &words, 1, &two));
    SetText(&(*words)->items[0], "b");
    CHECK(!LocaleAwareStringArraySort((*words)->items, 2, 4) && !TextLength((*words)->items[0]) && IsText((*words)->items[1], "b"));
}

static void Copy(void)
{
    SetNumbers(&numbers, 3);
    CHECK(!CopyFlatArray(4, numbers, &others, 1, 4) && HAS(others, 3, 1, 2, 3) && others != numbers);
    SetNumbers(&others, 10);
    /* 44 bytes are the size field and the ten numbers others has room for. Three numbers need 16,
       so the 15 below is refused. */
    CHECK(!CopyFlatPreallocArray(44, 4, numbers, &others, 1, 4, 0) && HAS(others, 3, 1, 2, 3));
    CHECK(CopyFlatPreallocArray(15, 4, numbers, &others, 1, 4, 0) == kBadArgument);
    CHECK(!CopyFlatArray(4, 0, &others, 1, 4) && !others && CopyFlatArray(4, numbers, 0, 1, 4) == kBadArgument);
    CHECK(!CopyDataDSTM(MAP, TypeOf_words, &words, &more, 0) && (*more)->size[0] == 2 && IsText((*more)->items[1], "b"));
    CHECK((*more)->items[1] != (*words)->items[1]);
    /* Deflating a copy frees its texts, and an emptied array may again be null or have size 0. */
    CHECK(DeflateSubDataDSTM(MAP, TypeOf_words, &more, &more + 1) > 0 && (!more || !(*more)->size[0]));
    CHECK(!ResetToDefaultDataDSTM(MAP, TypeOf_words, &words) && (!words || !(*words)->size[0]));
}

static void Tell(void)
{
    SetTable(2, 3);
    CHECK(!ArrayToTable(table, MAP, TypeOf_table, 2, "%d", &text, 0, 0) && IsText(text, "11\t12\t13\n21\t22\t23\n"));
    CHECK(!TableToArray(TextLength(text), TextStart(text), 2, "%d", MAP, TypeOf_table, &turned, 0, 0, 0) && HAS(turned, 2, 3, 11, 12, 13, 21, 22, 23));
    /* The second row is short, and its missing element becomes 0. */
    CHECK(!TableToArray(5, "1,2\n3", 2, "%d", MAP, TypeOf_table, &turned, 1, ",", 0) && HAS(turned, 2, 2, 1, 2, 3, 0));
    /* The elements are 8 bytes wide, so they start at offset 8 and not right after the 4-byte
       size. */
    CHECK(!FlatVectorResize(8, 8, &reals, SIZED(2)));
    (*reals)->items[0] = 1.5;
    (*reals)->items[1] = 2;
    CHECK(!ArrayToTable(reals, MAP, TypeOf_reals, 4, "%.1f", &text, 1, ",") && IsText(text, "1.5,2.0\n"));
    CHECK(!TableToArray(7, "a;;b;c\n", 0, 0, MAP, TypeOf_words, &words, 1, ";", 0) && (*words)->size[0] == 4 && IsText((*words)->items[3], "c"));
    SetText(&(*words)->items[0], ";");
    SetText(&(*words)->items[1], ";;");
    (*words)->size[0] = 2;
    /* The words now serve as the delimiters ; and ;;, with the size cut to 2 so that only these
       count. The longer one wins where both match, so a;;b;c gives three parts instead of the four
       above. */
    CHECK(!TableToArray(7, "a;;b;c\n", 0, 0, MAP, TypeOf_words, &more, 0, words, 1) && (*more)->size[0] == 3 && IsText((*more)->items[1], "b"));
    (*words)->size[0] = 4;
    CHECK(!TableToArray(0, 0, 0, 0, MAP, TypeOf_words, &more, 0, 0, 0) && !more);
}

ResumePoint Main(struct QElement* element)
{
    Make();
    Resize();
    Reshape();
    InsertAndDelete();
    Reorder();
    Copy();
    Tell();
    return ChecksAreDone();
}
