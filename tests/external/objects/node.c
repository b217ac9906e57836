/* A code-interface node of an old version, with a main routine and everything that needs linking: constants,
   variables with and without a value, a common one, tables of addresses, near calls and far ones. */
#include "AllRegisters.h"

typedef struct {
    int words[3], version, rest[10];
} Header;
Header JQSBHead = {{0, 0, 0x43494E20}, 3, {0}}; /* "CIN " */

int gCommon __attribute__((common, aligned(64)));
static int gCounter = 5;
static int gZeroed[1000];
static const char* const kTexts[] = {"one", "three"};

unsigned strlen(const char* text); /* belongs to the C library, far away */
int TestAdd(int a, int b);         /* belongs to the engine, near enough for a branch */

static int __attribute__((noinline)) Count(void) { return gCounter += gZeroed[999]++; }

int JQSBMain(int text)
{
    gCommon += Count();
    const int sum = TestAdd(gCommon, strlen(kTexts[text]));
    USE_ALL_REGISTERS();
    return sum;
}
