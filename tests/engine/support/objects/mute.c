/* A driver whose device is gone: requests never end, and closing a unit doesn't, either. */
int pause(void);

static int Open(void* device, int unit) { return 0; }
static void Prime(void* block)
{
    for (;;)
        pause();
}
static int Prod(int unit) { return 0; }
static short Close(int unit)
{
    Prime(0);
    return 0;
}

static const void* const kFunctions[] = {Open, Prime, Prod, Close};
static const void* Functions(void) { return kFunctions; }

int JQSBHead[13] = {0, 0, 0x44525652, 4}; /* "DRVR" */
const void* gJQExtCodeDispatchTable[] = {Functions};
