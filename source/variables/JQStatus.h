// How an operation on shared variables ended. It is passed from call to call as the last argument: whoever finds it failed
// does nothing, and the first error stays. One caller at a time uses a status and its copies.
#pragma once
#include "core/MgErr.h"
#include "variables/VariableErrors.h"
#include <source_location>

namespace fq::variable {

class JQStatus {
public:
    // Where it came from. Longer texts keep their ends.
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
    int32_t code() const { return m_code; }  // 0: neither
    const Detail* detail() const { return m_detail; }

    // An error, unless there is one. The code is not 0.
    void raise(int32_t code, std::source_location where = std::source_location::current()) { merge(code, true, where); }
    // What a lower layer answered. 0 changes nothing; an error replaces a warning, and a warning nothing.
    void merge(int32_t code, bool isError, std::source_location where = std::source_location::current());
    // The same for who also says whether the code is an error: question(&isError). Nobody is asked after a failure.
    template <class Question> void ask(Question askWithErrorFlag, std::source_location where = std::source_location::current())
    {
        if (failed())
            return;
        int32_t isError = 0;
        const int32_t code = askWithErrorFlag(&isError);
        merge(code, isError, where);
    }
    // Without memory for it a status that has no error becomes the error 2.
    void setSource(const char* component, const char* file, int32_t line);

    // What the work throws becomes an error. Exceptions that are none of the engine's pass on.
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

    bool m_status = false;  // an error, not a warning
    int32_t m_code = 0;
    Detail* m_detail = nullptr;
};

}  // namespace fq::variable
