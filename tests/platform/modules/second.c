int TestNumber = 2;  // first.c has a variable of this name, too
int TestSum(int value) { return value + TestNumber; }
