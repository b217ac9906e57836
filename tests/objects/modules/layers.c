// A library for some classes of a type; other libraries have the other classes. It tells the test of each call.
typedef void (*Told)(const char* call, unsigned session, const void* detail);
static Told told;
static unsigned next, failing;
static void* (*newText)(const char*);
static const char* leafClass;
static int proxied;

// Numbers the sessions from `first` on. Opening the session with the number `fails` is refused.
void LayerStart(Told observer, unsigned first, unsigned fails)
{
    told = observer;
    next = first;
    failing = fails;
}
void LayerSetLeaf(void* (*makeText)(const char*), const char* className, int needsProxy)
{
    newText = makeText;
    leafClass = className;
    proxied = needsProxy;
}
int LayerLeaf(void** name, void* className, unsigned* context, void** leaf, void** address, int* isProxied)
{
    *leaf = newText(leafClass);
    *address = newText("10.0.0.7");
    *isProxied = proxied;
    return 0;
}
int LayerOpen(void** name, void* leaf, int** address, unsigned* session, unsigned* context)
{
    if (next == failing)
        return 80;
    *session = __atomic_fetch_add(&next, 1, __ATOMIC_SEQ_CST);
    told("open", *session, leaf);
    return address && **address == 8 ? 0 : 81;  // the length of the address has to be 8
}
int LayerClose(unsigned session)
{
    told("close", session, 0);
    return 900 + session;
}
int LayerOpenFor(void** name, void* leaf, int** address, void* args, unsigned* session, unsigned* context)
{
    *session = next++;
    told("open for", *session, args);
    return 0;
}
int LayerCloseFor(unsigned session, void* args)
{
    told("close for", session, args);
    return 0;
}
