int TestNumber = 2;  // the first has one, too
int TestSum(int value) { return value + TestNumber; }
