/* A driver that passes its calls on to the test. */
#include "AllRegisters.h"

/* Hands open, prime, prod and close calls on to functions defined elsewhere, through a table that
   the exported entry reaches by way of Functions. */
struct Block;
int TestOpen(void* device, int unit);
void TestPrime(struct Block* block);
int TestProd(int unit);
short TestClose(int unit);

static int Open(void* device, int unit) { return TestOpen(device, unit); }
static void Prime(struct Block* block)
{
    /* Sets r14 to r31 to 1, which forces this function to save and restore them. */
    USE_ALL_REGISTERS();
    TestPrime(block);
    USE_ALL_REGISTERS();
}
static int Prod(int unit) { return TestProd(unit); }
static short Close(int unit) { return TestClose(unit); }

static const void* const kFunctions[] = {Open, Prime, Prod, Close};
static const void* Functions(void) { return kFunctions; }

int JQSBHead[13] = {0, 0, 0x44525652, 4}; /* "DRVR" */
const void* gJQExtCodeDispatchTable[] = {Functions};
