// Can't list names.
int GetInfo(void) { return 0; }
