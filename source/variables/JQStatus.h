// The result of an operation on shared variables. It is passed from call to call as the last
// argument: a function that is given a failed status does nothing, so the first error is kept. A
// status and its copies may only be used by one thread at a time.
#pragma once
#include "core/MgErr.h"
#include "variables/VariableErrors.h"
#include <source_location>

namespace fq::variable {

class JQStatus {
public:
    // Where the error or warning arose. Texts that are too long lose their beginnings.
    struct Detail {
        int32_t references;
        char component[21];
        char file[101];
        int32_t line;
    };
    static_assert(sizeof(Detail) == 132);

    JQStatus() = default;
    JQStatus(const JQStatus& other);
    JQStatus& operator=(const JQStatus& other);
    ~JQStatus()
    {
        if (m_detail)
            DropDetail();
    }

    bool failed() const { return m_status && m_code; }
    bool hasWarning() const { return !m_status && m_code; }
    int32_t code() const { return m_code; }  // 0 if there is neither error nor warning
    const Detail* detail() const { return m_detail; }

    // Records an error, unless there is one already. The code must not be 0.
    void raise(int32_t code, std::source_location where = std::source_location::current()) { merge(code, true, where); }
    // Records the result of a lower layer. 0 changes nothing. An error replaces a warning; a
    // warning replaces nothing.
    void merge(int32_t code, bool isError, std::source_location where = std::source_location::current());
    // Calls askWithErrorFlag(&isError) and records the code that it returns, as an error or a
    // warning. Doesn't call it if the status has failed.
    template <class Question> void ask(Question askWithErrorFlag, std::source_location where = std::source_location::current())
    {
        if (failed())
            return;
        int32_t isError = 0;
        const int32_t code = askWithErrorFlag(&isError);
        merge(code, isError, where);
    }
    // If there is no memory for the detail, a status without an error becomes the error 2.
    void setSource(const char* component, const char* file, int32_t line);

    // Records exceptions that the work throws as errors. Exceptions that aren't the engine's own
    // are passed on.
    template <class Work> void guard(Work work, std::source_location where = std::source_location::current())
    {
        try {
            work();
        } catch (...) {
            merge(CodeInCatch(where), true, where);
        }
    }

private:
    static MgErr CodeInCatch(std::source_location where);
    void DropDetail();

    bool m_status = false;  // whether m_code is an error, not a warning
    int32_t m_code = 0;
    Detail* m_detail = nullptr;
};

}  // namespace fq::variable
