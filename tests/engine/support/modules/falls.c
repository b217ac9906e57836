/* An outside library whose thread makes the engine crash once a file exists. The environment names the file. */
#include <pthread.h>
#include <stdlib.h>
#include <string.h>
#include <unistd.h>

static void* Fall(void* argument)
{
    while (access(getenv("FALLS_WITH"), F_OK))
        usleep(1000);
    return memset((char*)argument + 1, 1, 1000 + (access("/", F_OK) & 1)); /* of a size that the compiler doesn't know */
}

__attribute__((constructor)) static void Start(void)
{
    pthread_t thread;
    pthread_create(&thread, 0, Fall, 0);
}
