#include "variables/JQStatus.h"
#include "core/JQExcept.h"
#include <algorithm>
#include <new>
#include <string_view>

namespace fq::variable {

JQStatus::JQStatus(const JQStatus& other) : m_status(other.m_status), m_code(other.m_code), m_detail(other.m_detail)
{
    if (m_detail)
        m_detail->references++;
}

JQStatus& JQStatus::operator=(const JQStatus& other)
{
    JQStatus copy(other);
    std::swap(m_status, copy.m_status);
    std::swap(m_code, copy.m_code);
    std::swap(m_detail, copy.m_detail);
    return *this;
}

void JQStatus::DropDetail()
{
    if (m_detail && !--m_detail->references)
        delete m_detail;
    m_detail = nullptr;
}

void JQStatus::merge(int32_t code, bool isError, std::source_location where)
{
    if (!code || failed() || (hasWarning() && !isError))
        return;
    m_code = code;
    m_status = isError;
    setSource("jqrt", where.file_name(), int32_t(where.line()));
}

template <size_t size> static void CopyEnd(std::string_view text, char (&field)[size])
{
    text.remove_prefix(text.size() - std::min(text.size(), size - 1));
    std::ranges::copy(text, field);
}

void JQStatus::setSource(const char* component, const char* file, int32_t line)
{
    DropDetail();
    m_detail = new (std::nothrow) Detail{1, {}, {}, line};
    if (m_detail) {
        CopyEnd(component, m_detail->component);
        CopyEnd(file, m_detail->file);
    } else if (!failed()) {
        m_status = true;
        m_code = kMemErr;
    }
}

MgErr JQStatus::CodeInCatch(std::source_location where) { return GetExceptionInCatch(where.file_name(), int32_t(where.line())).err(); }

}  // namespace fq::variable
