// A library that opens sessions and counts them. Names are counted texts behind handles.
static int opened, closed;

int SesnOpen(void* name, unsigned* session)
{
    *session = 100 + ++opened;
    return name ? 0 : 77;
}
int SesnClose(unsigned session)
{
    closed++;
    return session > 100 ? 0 : 78;
}
int SesnRefuse(void* name, unsigned* session) { return 79; }
int SesnCount(int which) { return which ? closed : opened; }
