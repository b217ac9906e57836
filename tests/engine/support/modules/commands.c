/* An outside library that runs a command, which gets the signal for an output that isn't read any more. */
#include <stdio.h>
#include <stdlib.h>
__attribute__((constructor)) static void Start(void)
{
    puts(system("kill -PIPE $$") ? "The command has ended by SIGPIPE" : "The command goes on");
    fflush(stdout);
}
