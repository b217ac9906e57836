/* Two modules that export the same names. */
int JQSBHead[14] = {0, 0, 0x44525652, 4, 0, 1, 1, 1, 1, 1, 1}; /* "DRVR" */
int gJQExtCodeDispatchTable[] = {1};
int TestNumber(void) { return 1; }
int OnlyInFirst(void) { return 11; }
