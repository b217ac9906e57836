/* Cells that keep their last element and its time. Functions that begin with "Point" are for tests. */
enum { kCells = 16, kRoom = 4096 };
struct Time { unsigned words[4]; };
static struct Cell { int used, written; unsigned size; struct Time time; char bytes[kRoom]; } gCells[kCells];
static int gAnswer, gLocked;
static int gPointCells;

void PointAnswer(const int* code) { gAnswer = *code; } /* sets the result of the next call */
void PointCells(int* count) { *count = gPointCells; }

/* One lock serves all the cells and is held for the whole element, so a read doesn't get bytes of
   two writes mixed. */
static void Copy(char* to, const char* from, unsigned size)
{
    while (__sync_lock_test_and_set(&gLocked, 1))
        ;
    while (size-- > 0)
        *to++ = *from++;
    __sync_lock_release(&gLocked);
}
/* Taking the answer also clears it, so a code set by PointAnswer is used up by a single call; 0
   lets that call do its work. */
static int TakeAnswer(void)
{
    const int answer = gAnswer;
    gAnswer = 0;
    return answer;
}

/* Takes the first free cell and names it by a pair, its index and the index plus one: cell 3 gives
   3 and 4. An element larger than kRoom fits no cell, so it ends with -1, just like a full table. */
int JQNBSinglePointCreate(const unsigned* size, const char* name, unsigned unused1, void* unused2, unsigned unused3, unsigned* a, unsigned* b,
                          unsigned* word, unsigned timestamps)
{
    const int answer = TakeAnswer();
    if (answer)
        return answer;
    for (unsigned i = 0; i < kCells; i++)
        if (!gCells[i].used && *size <= kRoom) {
            /* Clearing "written" keeps a reused cell from handing out the element of its former
               owner. */
            gCells[i].used = 1, gCells[i].written = 0, gCells[i].size = *size;
            *a = i, *b = i + 1;
            gPointCells++;
            return 0;
        }
    return -1;
}
int JQNBSinglePointDelete(unsigned a, unsigned b)
{
    if (a >= kCells || b != a + 1 || !gCells[a].used)
        return -1;
    gCells[a].used = 0;
    gPointCells--;
    /* The answer is taken after the cell is freed, so a set error is returned although the
       deletion was done. */
    return TakeAnswer();
}
int JQNBSinglePointWrite(unsigned a, unsigned b, unsigned timestamps, const char* element, const struct Time* time)
{
    const int answer = TakeAnswer();
    if (answer)
        return answer;
    if (a >= kCells || b != a + 1 || !gCells[a].used)
        return -1;
    Copy(gCells[a].bytes, element, gCells[a].size);
    gCells[a].time = *time;
    gCells[a].written = 1;
    return 0;
}
int JQNBSinglePointRead(unsigned a, unsigned b, unsigned timestamps, char* element, struct Time* time, unsigned* noData)
{
    const int answer = TakeAnswer();
    if (answer)
        return answer;
    if (a >= kCells || b != a + 1 || !gCells[a].used)
        return -1;
    *noData = !gCells[a].written;
    /* A cell without an element is no error: noData becomes 1, the element buffer stays as it was
       and the result is 0. */
    if (gCells[a].written)
        Copy(element, gCells[a].bytes, gCells[a].size);
    *time = gCells[a].time;
    return 0;
}
