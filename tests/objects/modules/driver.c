// A library that provides sessions.
int DriverAnswer(void* a, void* b, void* c, void* d, void* e, unsigned char* flag)
{
    *flag = a == b;
    return c ? 77 : 0;
}
