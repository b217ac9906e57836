/* Returns the fixed number 1 and needs no state or setup. */
int TestNumber(void) { return 1; }
