/*
 * Times the way from a refnum to its session number, by GMCookieToSesn and by a hash map under a
 * mutex, with one thread and with four. Both use the same 64 sessions, which Started() registers
 * on its first call.
 */
#include "objects/sessions/GMSession.h"
#include "support/StartedTypes.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include <benchmark/benchmark.h>
#include <mutex>
#include <unordered_map>

namespace {

constexpr uint32_t kSessions = 64;

struct Sessions {
    Sessions()
    {
        static struct : IObjectManagerForTDCore {} nobody;
        SetObjectManagerForTDCore(&nobody);
        if (gStarted || InitRefObjects())
            return;
        const TDR type = TDRUserDefinedRefnum("Bench", "Session");
        for (uint32_t i = 0; i < kSessions; i++) {
            (void)GMRegisterSesnTDR(nullptr, i + 1, 0, &refnums[i], type, -1, nullptr);
            // Numbers start at 1, so none equals the 0 that FindSession begins with.
            map[refnums[i]] = i + 1;
        }
    }
    RefObject* refnums[kSessions] = {};
    std::unordered_map<const RefObject*, uint32_t> map;
    std::mutex mutex;
};

Sessions& Started()
{
    // Several threads may arrive here at once; C++ lets one build the object while the others
    // wait.
    static Sessions sessions;
    return sessions;
}

void FindSession(benchmark::State& state)
{
    Sessions& sessions = Started();
    // Four threads start at refnums 0, 17, 34 and 51, so they do not walk over the same ones in
    // step.
    uint32_t i = state.thread_index() * 17, session = 0;
    for (auto _ : state) {
        (void)GMCookieToSesn(sessions.refnums[i++ % kSessions], &session, nullptr);
        benchmark::DoNotOptimize(session);
    }
}
BENCHMARK(FindSession)->Name("the session of a refnum/ours")->Threads(1)->Threads(4)->UseRealTime();

void FindInMap(benchmark::State& state)
{
    Sessions& sessions = Started();
    uint32_t i = state.thread_index() * 17;
    for (auto _ : state) {
        // Held until the end of the round, so it also covers reading the number found.
        const std::lock_guard lock(sessions.mutex);
        benchmark::DoNotOptimize(sessions.map.find(sessions.refnums[i++ % kSessions])->second);
    }
}
BENCHMARK(FindInMap)->Name("the session of a refnum/peer")->Threads(1)->Threads(4)->UseRealTime();

}  // namespace
