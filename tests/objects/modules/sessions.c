// A library that opens sessions and counts them. Names are strings with a length, behind handles.
static int opened, closed;

int SesnOpen(void* name, unsigned* session)
{
    *session = 100 + __atomic_add_fetch(&opened, 1, __ATOMIC_SEQ_CST);
    return name ? 0 : 77;
}
int SesnClose(unsigned session)
{
    __atomic_add_fetch(&closed, 1, __ATOMIC_SEQ_CST);
    return session > 100 ? 0 : 78;
}
int SesnRefuse(void* name, unsigned* session) { return 79; }
int SesnCount(int which) { return which ? closed : opened; }
