int Count(void);
int AskCounter(void) { return Count(); }
