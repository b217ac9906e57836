/* An outside library that can't be loaded here. */
int NobodyHasThis(void);
int Ask(void) { return NobodyHasThis(); }
