/* Defines small routines whose fixed results tell a caller which library's definition it has
   reached. */
int TestNumber = 1;
int TestSum(int value) { return value + TestNumber; }
int OnlyInFirst(void) { return 11; }
int ExportedByTheEngine(void) { return 6; }
int CallOwnRoutine(void) { return ExportedByTheEngine(); }
int RoutineOfTheEngine(void);
int CallTheEngine(void) { return RoutineOfTheEngine(); }
