#include "variables/JQStatus.h"
#include "core/JQExcept.h"
#include <gtest/gtest.h>
#include <string>

using fq::variable::JQStatus;

TEST(JQStatus, TheFirstErrorStays)
{
    JQStatus status;
    status.merge(0, true);
    EXPECT_EQ(status.detail(), nullptr);
    status.merge(7, false);
    status.merge(8, false);
    EXPECT_TRUE(status.hasWarning());
    EXPECT_FALSE(status.failed());
    EXPECT_EQ(status.code(), 7);
    status.raise(9);
    const int32_t line = status.detail()->line;
    status.raise(10);
    status.merge(11, false);
    EXPECT_TRUE(status.failed());
    EXPECT_EQ(status.code(), 9);
    EXPECT_EQ(status.detail()->line, line);
    EXPECT_STREQ(status.detail()->component, "jqrt");
}

TEST(JQStatus, CopiesShareWhereItCameFrom)
{
    JQStatus status;
    status.setSource("a component with a long name", (std::string(60, 'a') + std::string(100, 'b')).c_str(), 5);
    JQStatus copy(status), other;
    other = copy;
    EXPECT_EQ(other.detail(), status.detail());
    EXPECT_STREQ(other.detail()->component, "onent with a long name" + 2);
    EXPECT_EQ(other.detail()->file, std::string(100, 'b'));
    status = JQStatus();
    EXPECT_EQ(copy.detail()->line, 5);
}

TEST(JQStatus, TakesWhatIsThrown)
{
    JQStatus status;
    status.guard([] { throw JQExcept(91, "text", __FILE__, __LINE__); });
    EXPECT_EQ(status.code(), 91);
}
