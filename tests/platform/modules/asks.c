int Count(void);
int AskCounter(void) { return Count(); }
int nameOfCounter __asm__("counts.out"); /* for a test that links them */
