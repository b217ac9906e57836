// Disturbs an operation of a random sequence: one allocation fails, or one step with files. In most cases, nothing fails.
//     const Disturbance disturbance(sequence);
//     const MgErr err = Open(file);  // call sequence.Note before or after, as it takes memory, too
#pragma once
#include "support/FailingFiles.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include <optional>

class Disturbance {
public:
    explicit Disturbance(Sequence& sequence)
    {
        const uint32_t kind = sequence.Below(6);
        const auto after = int32_t(sequence.Below(1u << sequence.Below(12)));
        if (kind > 1)
            return;
        sequence.Note((kind ? "(no memory after " : "(a bad disk after ") + std::to_string(after) + ")");
        if (kind)
            m_memory.emplace(after);
        else
            FileFaults::FailAfter(after);
        m_isDisk = !kind;
    }
    ~Disturbance()
    {
        if (m_isDisk)
            FileFaults::Stop();
    }
    Disturbance(const Disturbance&) = delete;
    bool HasHappened() const { return m_memory ? FailingAllocation::HasFailed() : m_isDisk && FileFaults::HasFailed(); }

private:
    std::optional<FailingAllocation> m_memory;
    bool m_isDisk = false;
};

// The result of a single call that was disturbed. Before and after the call, the test has enough memory.
struct DisturbedCall {
    MgErr err;
    bool wasDisturbed;
};
template <class Call> DisturbedCall CallDisturbed(Sequence& sequence, Call call)
{
    const Disturbance disturbance(sequence);
    const MgErr err = call();
    return {err, disturbance.HasHappened()};
}
