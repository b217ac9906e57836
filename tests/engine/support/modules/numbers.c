/* An outside library that units call. */
int Triple(int number) { return 3 * number; }
