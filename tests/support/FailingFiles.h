// Lets the engine's steps with files fail on the calling thread: one at a time, or for lack of room on the disk. An example:
//     ForEachFailingFileStep([] { return ReplaceFile(&path, bytes) == kNoErr; });
#pragma once
#include "platform/FileFaults.h"
#include <gtest/gtest.h>
#include <algorithm>
#include <optional>
#include <sys/wait.h>
#include <unistd.h>

class FileFaults {
public:
    static constexpr int32_t kNever = -1;

    // After `steps` further steps, one fails with that error of the host, or ends the process.
    static void FailAfter(int32_t steps, int error = EIO)
    {
        s_left = steps;
        s_error = error;
        s_hasFailed = false;
        Watch();
    }
    static void FailNext(FileStep step, int error)
    {
        s_next = step;
        s_nextError = error;
        Watch();
    }
    static constexpr int kEndProcess = -1;
    static void LimitDisk(int64_t bytes)  // bytes that can still be written
    {
        s_room = bytes;
        Watch();
    }
    static bool HasFailed() { return s_hasFailed; }
    static void Stop()
    {
        gFileRefuseProc = nullptr;
        s_left = kNever;
        s_room = INT64_MAX;
        s_next.reset();
    }

private:
    static void Watch()
    {
        gFileRefuseProc = [](FileStep step, uint32_t* size) {
            if (s_next == step) {
                s_next.reset();
                return s_nextError;
            }
            if (s_left >= 0 && s_left-- == 0) {
                s_hasFailed = true;
                if (s_error == kEndProcess)
                    _exit(0);
                return s_error;
            }
            if (step != FileStep::kWrite || s_room == INT64_MAX)
                return 0;
            if (*size && !s_room)
                return ENOSPC;
            *size = uint32_t(std::min<int64_t>(*size, s_room));
            s_room -= *size;
            return 0;
        };
    }

    static inline thread_local int32_t s_left = kNever;
    static inline thread_local int s_error = EIO, s_nextError = EIO;
    static inline thread_local std::optional<FileStep> s_next;
    static inline thread_local bool s_hasFailed = false;
    static inline thread_local int64_t s_room = INT64_MAX;
};

// Runs the task with its first step failing, then with its second, and so on, until none fails any more. The task checks the results
// itself, and returns whether it has succeeded.
template <class Task> void ForEachFailingFileStep(Task task, int error = EIO)
{
    for (int32_t failing = 0;; failing++) {
        SCOPED_TRACE("step " + std::to_string(failing) + " fails with " + std::to_string(error));
        FileFaults::FailAfter(failing, error);
        const bool succeeded = task(), wasHit = FileFaults::HasFailed();
        FileFaults::Stop();
        EXPECT_TRUE(succeeded || wasHit) << "the task failed although no file operation did";
        if (!wasHit || testing::Test::HasFailure())
            return;
    }
}

// Runs the task in a process that ends at its first step, then in one that ends at its second, and so on. `check` looks at the files that
// each of them has left. Only for tests with a single thread.
template <class Task, class Check> void ForEachEndOfProcess(Task task, Check check)
{
    constexpr int kWasThrough = 1;
    for (int32_t last = 0;; last++) {
        SCOPED_TRACE("the process ends at step " + std::to_string(last));
        const pid_t child = fork();
        if (!child) {
            FileFaults::FailAfter(last, FileFaults::kEndProcess);
            task();
            _exit(kWasThrough);
        }
        int status = 0;
        ASSERT_EQ(waitpid(child, &status, 0), child);
        ASSERT_TRUE(WIFEXITED(status));
        check();
        if (WEXITSTATUS(status) == kWasThrough || testing::Test::HasFailure())
            return;
    }
}
