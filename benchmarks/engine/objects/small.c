/* As little as small.kq does. That one, too, notes its routines as it is loaded. */
static int gStep, gTotal;
static int Add(void) { return gTotal = gStep + 1; }
int (*gRoutines[1])(void);
__attribute__((constructor)) static void NoteRoutines(void) { gRoutines[0] = Add; }
