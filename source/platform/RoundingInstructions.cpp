// The C library's sin, cos, tan and atan2 read the rounding mode with an instruction of newer processors. The
// older ones take it for mffs, as the library expects of them, but the emulator refuses it. So the first time
// that one is reached it is written over with the mffs that it stands for.
#include "platform/Processor.h"
#include <asm/ptrace.h>
#include <csignal>
#include <cstdint>
#include <sys/mman.h>
#include <ucontext.h>
#include <unistd.h>

namespace {

constexpr uint32_t kOpcodeBits = 0xFC0007FE, kMffs = 0xFC00048E;
constexpr uint32_t kNewerBits = 0x001FF800;  // what the newer forms add to mffs

void ReplaceInstruction(int, siginfo_t*, void* context)
{
    const ucontext_t* interrupted = static_cast<const ucontext_t*>(context);
    uint32_t* instruction = reinterpret_cast<uint32_t*>(interrupted->uc_mcontext.uc_regs->gregs[PT_NIP]);
    bool isMffs = (*instruction & kOpcodeBits) == kMffs;  // another thread may have been faster
    uintptr_t pageSize = uintptr_t(sysconf(_SC_PAGESIZE));
    void* page = reinterpret_cast<void*>(uintptr_t(instruction) & ~(pageSize - 1));
    if (!isMffs || mprotect(page, pageSize, PROT_READ | PROT_WRITE | PROT_EXEC) != 0) {
        signal(SIGILL, SIG_DFL);  // really illegal: it ends the process when it is reached again
        return;
    }
    __atomic_store_n(instruction, *instruction & ~kNewerBits, __ATOMIC_SEQ_CST);
    FlushCodeRange(instruction, sizeof *instruction);
}

}  // namespace

// The linker is told to want this one, so every program has it.
extern "C" __attribute__((constructor)) void AllowRoundingInstructions()
{
    struct sigaction action {};
    action.sa_sigaction = ReplaceInstruction;
    action.sa_flags = SA_SIGINFO;
    sigaction(SIGILL, &action, nullptr);
}
