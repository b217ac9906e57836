// Keeps a text for each thread. The system's loader leaves such a library in memory until those threads have ended.
#include <string>
static int count;
static thread_local std::string last;
extern "C" int Count()
{
    last = std::to_string(++count);
    return count;
}
