// A driver that knows the names of one class, and remembers the application that has released it.
static int left;

int TagDriverLeft(void) { return left; }

int GetIOControlNames(unsigned appRef, const unsigned char* tagClass, void* names, void* details, const void* filter, int flags, void* context)
{
    return (int)appRef + flags;
}
int GetInfo(unsigned appRef, unsigned kind, const unsigned char* tagClass, const void* tag, int flags, const void* in, void* out)
{
    return tagClass[1] == 'R' ? 42 : 0;  // refuses some classes
}
int ReleasingAppRef(unsigned appRef, const unsigned char* tagClass, void* context) { return left += (int)appRef; }
