#include "platform/RoundingInstructions.h"
#include "platform/Processor.h"
#include <asm/ptrace.h>
#include <csignal>
#include <cstdint>
#include <sys/mman.h>
#include <ucontext.h>
#include <unistd.h>

namespace {

constexpr uint32_t kOpcodeBits = 0xFC0007FE, kMffs = 0xFC00048E;
constexpr uint32_t kNewerBits = 0x001FF800;  // bits that the newer forms add to mffs

void MetIllegalInstruction(int, siginfo_t*, void* context)
{
    if (ReplaceRoundingInstruction(context))
        return;
    signal(SIGILL, SIG_DFL);
    raise(SIGILL);  // if the signal was sent by a process, the instruction won't fail again
}

}  // namespace

bool ReplaceRoundingInstruction(const void* signalContext)
{
    const auto* registers = static_cast<const ucontext_t*>(signalContext)->uc_mcontext.uc_regs->gregs;
    uint32_t* instruction = reinterpret_cast<uint32_t*>(registers[PT_NIP]);
    bool isMffs = (*instruction & kOpcodeBits) == kMffs;  // another thread may have replaced it already
    uintptr_t pageSize = uintptr_t(sysconf(_SC_PAGESIZE));
    void* page = reinterpret_cast<void*>(uintptr_t(instruction) & ~(pageSize - 1));
    if (!isMffs || mprotect(page, pageSize, PROT_READ | PROT_WRITE | PROT_EXEC) != 0)
        return false;
    __atomic_store_n(instruction, *instruction & ~kNewerBits, __ATOMIC_SEQ_CST);
    FlushCodeRange(instruction, sizeof *instruction);
    return true;
}

// The linker is told to require this function, so every program contains it.
extern "C" __attribute__((constructor)) void AllowRoundingInstructions()
{
    struct sigaction action {};
    action.sa_sigaction = MetIllegalInstruction;
    action.sa_flags = SA_SIGINFO;
    sigaction(SIGILL, &action, nullptr);
}
