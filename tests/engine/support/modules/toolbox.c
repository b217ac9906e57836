/* A library that was built of units: "sum.kq" and "endless.kq" in its own file, as functions. */
#include <stddef.h>

struct List {
    unsigned count;
    const char* const* strings;
    unsigned doesNotPump;
};
struct Param {
    void* value;
    unsigned size;
};
struct Record {
    const void* const* types;
    struct Param* params;
    void* dataSpace;
};

extern int InitJQClient(void** client, unsigned kind, const void* list);
extern int WaitJQDLLReady(void* client, char* text, int length);
extern int UninitJQClient(void* client);
extern int ReserveEPDS(unsigned index, void* client, struct Record* record);
extern int CopyDefForJQDLL(const struct Record* record, int terminal);
extern int CallKQFromDll(unsigned index, void* client, const struct Record* record);
extern int ReleaseEPDS(unsigned index, void* client, const struct Record* record);
extern void ReleaseThreadEC(void);

enum { kSum, kEndless };
enum { kLeft, kRight, kTotal };

static void* client;

int OpenToolbox(void)
{
    static const char* const strings[] = {"sum.kq", "endless.kq", "/c/toolbox.brx"};
    const struct List list = {3, strings, 0};
    return InitJQClient(&client, 1, &list);
}
int WaitForToolbox(char* text, int length) { return WaitJQDLLReady(client, text, length); }
int CloseToolbox(void) { return UninitJQClient(client); }
void LeaveToolbox(void) { ReleaseThreadEC(); }

/* If `right` is null, the unit's own value is used. */
int Add(int left, const int* right, int* total)
{
    struct Record record;
    int err = ReserveEPDS(kSum, client, &record);
    if (err)
        return err;
    *(int*)record.params[kLeft].value = left;
    if (right)
        *(int*)record.params[kRight].value = *right;
    else
        CopyDefForJQDLL(&record, kRight);
    err = CallKQFromDll(kSum, client, &record);
    *total = *(int*)record.params[kTotal].value;
    const int released = ReleaseEPDS(kSum, client, &record);
    return err ? err : released;
}

int RunEndlessly(int* isRunning)
{
    struct Record record;
    int err = ReserveEPDS(kEndless, client, &record);
    if (err)
        return err;
    *isRunning = 1;
    err = CallKQFromDll(kEndless, client, &record);
    ReleaseEPDS(kEndless, client, &record);
    return err;
}
