#include "platform/Console.h"
#include <csignal>
#include <iterator>
#include <unistd.h>

namespace {

constexpr int kCrashes[] = {SIGSEGV, SIGBUS, SIGFPE, SIGTRAP};
struct sigaction gFormerActions[std::size(kCrashes)];
void (*gDescribeCrash)();

void Crashed(int signal, siginfo_t* info, void*)
{
    for (size_t i = 0; i < std::size(kCrashes); i++)  // also for a crash of the description
        sigaction(kCrashes[i], &gFormerActions[i], nullptr);
    gDescribeCrash();
    if (info->si_code <= 0)  // somebody has sent it; else the same instruction fails again
        raise(signal);
}

}  // namespace

void WriteToConsole(std::string_view text)
{
    while (!text.empty()) {
        const ssize_t written = write(STDERR_FILENO, text.data(), text.size());
        if (written <= 0)
            return;
        text.remove_prefix(size_t(written));
    }
}

void DescribeCrashes(void (*describe)())
{
    gDescribeCrash = describe;
    struct sigaction action {};
    action.sa_sigaction = Crashed;
    action.sa_flags = SA_SIGINFO;
    for (size_t i = 0; i < std::size(kCrashes); i++)
        sigaction(kCrashes[i], &action, &gFormerActions[i]);
}
