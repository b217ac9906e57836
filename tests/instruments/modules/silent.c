// A driver that can't list names.
int GetInfo(void) { return 0; }
