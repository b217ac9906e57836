/* Compiled code ends itself before it divides an integer by zero: the processor would give any number. Its element says that, for who tells
   people of the crash. Program code in C includes this too. */
#pragma once
#include <stdint.h>

#define kDividesByZero 0x44495630u  /* "DIV0", in the element's codeWord; then its savedResumePoint is a struct DivisionPlace */

struct DivisionPlace {  /* as the compiler writes it */
    const char* file;
    uint32_t line, column;
};
