/* An outside library that keeps the last error for each thread, as most do. */
static __thread int last;
int errors_ask(int error) { return last = error; }
int errors_last(void) { return last; }
