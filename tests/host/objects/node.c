/* The code of a code-interface node. It does nothing when it is loaded and unloaded. */
static int Init(int argument) { return 0; }
static int Unload(void) { return 0; }
static int Info(int what, int* value) { *value = 0; return 0; }

int JQSBHead[14] = {0, 0, 0x43494E20, 4}; /* "CIN " */
const void* gJQExtCodeDispatchTable[] = {0, 0, 0, 0, Init, 0, Unload, Info};
