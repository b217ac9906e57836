/* Counts its own calls: the first returns 1, the next 2. */
static int count;
int Count(void) { return ++count; }
