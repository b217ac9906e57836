#include "core/JQExcept.h"
#include "core/Guarded.h"
#include "core/DebugStream.h"
#include <algorithm>
#include <cstdio>
#include <cstring>
#include <new>
#include <typeinfo>

JQExcept::JQExcept(MgErr err, OrNull<const char*> detail, OrNull<const char*> file, int32_t lineOrNone) : m_err(err), m_line(lineOrNone)
{
    m_stack.Record(0);
    snprintf(m_diag, sizeof m_diag, "%s", detail ? detail : "");
    size_t length = file ? strlen(file) : 0;
    size_t cut = length - std::min(length, sizeof m_file - 1);
    snprintf(m_file, sizeof m_file, "%s", file ? file + cut : "");
    snprintf(m_what, sizeof m_what, "JQExcept. Err=%d, File=%s, Line=%d, Detail='%s'", m_err, m_file, m_line, m_diag);
}

JQExcept GetExceptionInCatch(OrNull<const char*> file, int32_t line)
{
    try {
        throw;
    } catch (const JQExcept& e) {
        return e;
    } catch (const std::bad_alloc&) {
        return JQExcept(kMemErr, "converted from std::bad_alloc", file, line);
    } catch (const std::bad_cast&) {
        return JQExcept(kFailureErr, "converted from std::bad_cast", file, line);
    } catch (const std::exception&) {
        return JQExcept(kFailureErr, "converted from std::exception", file, line);
    } catch (...) {
        DBG_REPORT(kDWarn, "GetExceptionInCatch() called from inside catch(...) -- " << file << " Line " << line);
        throw;
    }
}

MgErr CodeOfCaught(std::source_location where) noexcept
{
    try {
        return GetExceptionInCatch(where.file_name(), int32_t(where.line())).err();
    } catch (...) {
        return kFailureErr;
    }
}
