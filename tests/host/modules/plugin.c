/* A plug-in's library. Its first routine says which other routine the plug-in's nodes call. */
static int gAsked;

static int Add(void* a9, void* data, void* a3, void* a4, void* a5, void* a6, void* a10)
{
    return (int)a9 + (int)a3 + (int)a4 + (int)a5 + (int)a6 + (int)a10 + gAsked;
}

int FindNode(const char* engine, unsigned version, int zero, void** routine, int size)
{
    gAsked += 1000;
    *routine = (void*)Add;
    return engine[0] == 'Q' && version == 0x10008000 && zero == 0 && size == 4 ? 0 : 1;
}
