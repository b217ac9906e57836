/* Count answers with the result of AskCounter, which asks.c defines. */
int AskCounter(void);
int Count(void) { return AskCounter(); }
