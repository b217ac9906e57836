/* A test links it to beats.out, whose thread could call it at any time, as those of many drivers do. */
int Hear(void) { return 7; }
int nameOfBeats __asm__("beats.out");
