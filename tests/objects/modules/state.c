// A library whose sessions are numbers. In flattened data, a session is a text. Texts are strings with a length, behind handles.
typedef struct {
    int length;
    char text[64];
} Text;
typedef Text** TextHandle;

static TextHandle (*newText)(const char*);
static int failing;
static int lengthGiven = 10;

void StateStart(TextHandle (*makeText)(const char*)) { newText = makeText; }
void StateSetFailing(int error) { failing = error; }  // lets all following calls fail
void StateSetLength(int length) { lengthGiven = length; }

int StateFlatten(unsigned session, int* length, TextHandle* data)
{
    *length = lengthGiven;
    // Without a place for data, only the length is wanted. Otherwise the caller's text is filled
    // up to its own length with one letter: session 27 gives b.
    if (data) {
        for (int i = 0; i < (**data)->length; i++)
            (**data)->text[i] = 'a' + session % 26;
    }
    return failing;
}
// Turns the letter back into a number from 26 to 51, so b becomes 27 again. Other sessions come
// back changed.
int StateUnflatten(unsigned* session, TextHandle* data)
{
    *session = (**data)->text[0] - 'a' + 26;
    (**data)->text[0] = 0;
    return failing;
}
int StateCopy(unsigned session, unsigned* copy)
{
    *copy = session + 26;
    return failing;
}
int StateProvide(int index, TextHandle* name)
{
    static const char* const names[] = {"StateUnflatten", "StateFlatten", 0, "StateClose", 0, "StateCopy"};
    // Gaps in the list leave the name untouched and are still no error. Before StateStart, the
    // answer is 5.
    if (index < 6 && names[index] && newText)
        *name = newText(names[index]);
    return newText ? 0 : 5;
}
static unsigned lastClosed;
int StateClose(unsigned session)
{
    // The number is noted before 0 is refused with 86.
    lastClosed = session;
    return session ? 0 : 86;
}
void StateGetLastClosed(unsigned* session) { *session = lastClosed; }

int StateCompare(void* a, void* b, void* context, int* result)
{
    *result = failing ? 8 : 3;
    return 0;
}
int StateHasType(void* data, void* context, int* has)
{
    *has = data != 0;
    return 0;
}
static int freed[3];
int StateFreeEvents(unsigned session, int first, int second)
{
    freed[0] = session;
    freed[1] = first;
    return 0;
}
const int* StateFreed(void) { return freed; }
