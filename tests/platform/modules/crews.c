/* Lets several threads work, as code with -fopenmp does. A test links it to OpenMP's library, which keeps them for later. */
void GOMP_parallel(void (*work)(void*), void* data, unsigned threads, unsigned flags);
int nameOfOpenMP __asm__("libgomp.so.1");
static int count;
static void Work(void* data) { (void)data; }
int Count(void)
{
    GOMP_parallel(Work, 0, 3, 0);
    return ++count;
}
