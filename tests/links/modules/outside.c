/* An outside library that units call. */
int Twice(int number) { return 2 * number; }
void Reserved(void) {}
