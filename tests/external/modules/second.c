/* Exports the names of the first module, but answers 2. */
int JQSBHead[14] = {0, 0, 0x44525652, 4}; /* "DRVR" */
int gJQExtCodeDispatchTable[] = {2};
int TestNumber(void) { return 2; }
