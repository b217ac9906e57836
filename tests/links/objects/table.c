/* A code-interface node with a table of routines. It tells the test which of them was called. */
void TestCalled(int routine);

static int Init(int argument) { TestCalled(4); return 0; }
static int Unload(void) { TestCalled(6); return 0; }
static int Info(int what, int* value) { TestCalled(7); *value = 0; return 0; }

int JQSBHead[14] = {0, 0, 0x43494E20, 4}; /* "CIN " */
const void* gJQExtCodeDispatchTable[] = {0, 0, 0, 0, Init, 0, Unload, Info};
