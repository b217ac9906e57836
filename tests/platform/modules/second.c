int TestNumberOfSecond = 2;
int TestSum(int value) { return value + TestNumberOfSecond; }
