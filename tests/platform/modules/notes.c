/* Keeps a value for each thread, as libraries do that contain a C++ library of their own (-static-libstdc++). */
int __cxa_thread_atexit_impl(void (*forget)(void*), void* value, void* library);
extern void* __dso_handle;
static int count;
static void Forget(void* value) { (void)value; }
int Count(void)
{
    __cxa_thread_atexit_impl(Forget, 0, &__dso_handle);
    return ++count;
}
