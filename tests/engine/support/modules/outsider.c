/* A program beside the engine, which calls units through the engine's table of functions. */
#include <string.h>

struct Param {
    void* value;
    unsigned size;
};
struct Table {
    int version;
    void* functions[105];
};
extern const struct Table* GetCInterfaceFunctionTable(void);

typedef int (*OpenAppRef)(const char* machine, unsigned port, int timeout, unsigned* app, char* text);
typedef int (*CloseRef)(unsigned* ref);
typedef int (*OpenKQRef)(unsigned app, const char* path, void* password, unsigned options, unsigned* ref, struct Param** params, const void** pane, char* text);
typedef int (*SetParamTableFlags)(unsigned ref);
typedef int (*JQCallEx)(unsigned ref, unsigned flags, void* context, char* text);
typedef int (*GetKQProperty)(unsigned ref, unsigned property, void* value, char* text);
typedef int (*RunFunction)(int atRoot, void (*function)(void*, void*, void*, void*), void* a, void* b, void* c, void* d);

static void* Function(int place) { return GetCInterfaceFunctionTable()->functions[place - 1]; }

/* Adds by "sum.kq" on the engine at that port, or on this one if the port is 0. There is room for 64 bytes at `name`. */
int SumByTable(unsigned port, const int* numbers, int* sums, int count, char* name, char* text)
{
    unsigned app = 0, unit = 0;
    struct Param* params = 0;
    const void* pane = 0;
    int i, err = ((OpenAppRef)Function(4))(port ? "127.0.0.1" : 0, port, 10000, &app, text);
    if (!err)
        err = ((OpenKQRef)Function(5))(app, "/c/sum.kq", 0, 0, &unit, &params, &pane, text);
    for (i = 0; i < count && !err; i++) {
        *(int*)params[0].value = numbers[i];
        *(int*)params[1].value = 1000;
        params[0].size = params[1].size = params[2].size = 0;
        err = ((JQCallEx)Function(9))(unit, 0, 0, text);
        sums[i] = *(int*)params[2].value;
    }
    if (!err) {
        struct { int length; char bytes[]; }** string = 0;
        err = ((GetKQProperty)Function(19))(unit, 500, &string, text);
        if (string) {
            strncpy(name, (*string)->bytes, (*string)->length);
            name[(*string)->length] = 0;
            ((int (*)(void*))Function(43))(string);
        }
    }
    if (unit)
        ((CloseRef)Function(11))(&unit);
    if (app)
        ((CloseRef)Function(10))(&app);
    return err;
}

/* The same as the table of functions describes it: values are written at their addresses, and nothing else is touched. On this engine, a value
   that isn't written is the unit's own. The engine may be asked to write the marks behind the addresses. */
int SumByAddresses(unsigned port, const int* left, const int* right, int* sum, int asksForMarks, char* text)
{
    unsigned app = 0, unit = 0;
    struct Param* params = 0;
    const void* pane = 0;
    int err = ((OpenAppRef)Function(4))(port ? "127.0.0.1" : 0, port, 10000, &app, text);
    if (!err)
        err = ((OpenKQRef)Function(5))(app, "/c/sum.kq", 0, 0, &unit, &params, &pane, text);
    if (!err) {
        if (left)
            *(int*)params[0].value = *left;
        if (right)
            *(int*)params[1].value = *right;
        if (asksForMarks)
            err = ((SetParamTableFlags)Function(6))(unit);
        if (!err)
            err = ((JQCallEx)Function(9))(unit, 0, 0, text);
        *sum = *(int*)params[2].value;
    }
    if (unit)
        ((CloseRef)Function(11))(&unit);
    if (app)
        ((CloseRef)Function(10))(&app);
    return err;
}

static void Add(void* to, void* number, void* c, void* d) { *(int*)to += *(int*)number; }
int AddOnMainThread(int* to, int number) { return ((RunFunction)Function(72))(0, Add, to, &number, 0, 0); }

/* Asks for the main loop's outermost level, again and again. Returns how often it was refused. */
static void DoNothing(void* a, void* b, void* c, void* d) {}
int AskRootLoop(int times)
{
    int refused = 0;
    for (; times > 0; times--)
        refused += ((RunFunction)Function(72))(1, DoNothing, 0, 0, 0, 0) != 0;
    return refused;
}
