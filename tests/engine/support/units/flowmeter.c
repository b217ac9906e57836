/*
 * Writes the variable, reads it and asks for the error source. Flow_error is stored after each
 * access, before the next one can replace it.
 */
#include "flowmeter.h"

ResumePoint Use(struct QElement* element)
{
    struct LStr** source = 0;
    Write_Flow(1.5);
    Set_write(Flow_error);
    Read_Flow();
    Set_read(Flow_error);
    SharedVariableProcsGenErrorString(VARIABLE_AT(kVariables_[0].record)->nodes[0], Flow_error, &source);
    Set_where(source);
    return RunIsDone();
}
