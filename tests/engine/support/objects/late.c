/* A driver whose devices take their time to close, each a little longer than the one before. */
int usleep(unsigned microseconds);

static int Open(void* device, int unit) { return 0; }
static void Prime(void* block) {}
static int Prod(int unit) { return 0; }
static short Close(int unit)
{
    usleep(750000 + 25000 * unit);
    return 0;
}

static const void* const kFunctions[] = {Open, Prime, Prod, Close};
static const void* Functions(void) { return kFunctions; }

int JQSBHead[13] = {0, 0, 0x44525652, 4}; /* "DRVR" */
const void* gJQExtCodeDispatchTable[] = {Functions};
