/* A code-interface node of an old version. Its only routine gets messages, whose numbers are in its header. */
void TestCalled(int routine);
int JQSBHead[14] = {0, 0, 0x43494E20, 3}; /* "CIN " */
int JQSBMain(void* argument) { TestCalled(JQSBHead[12]); return 0; }
