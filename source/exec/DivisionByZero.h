/* Compiled code ends itself before it divides an integer by zero, since the processor would return an arbitrary
   number. It notes the reason in its element, so that the engine can report it. Program code in C includes this
   file, too. */
#pragma once
#include <stdint.h>

/* "DIV0", stored in the element's codeWord; its savedResumePoint then points to a struct DivisionPlace */
#define kDividesByZero 0x44495630u

struct DivisionPlace {  /* as written by the compiler */
    const char* file;
    uint32_t line, column;
};
