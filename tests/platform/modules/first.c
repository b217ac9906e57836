int TestNumber = 1;
int TestSum(int value) { return value + TestNumber; }
int OnlyInFirst(void) { return 11; }
