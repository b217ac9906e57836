#include "objects/ObjTableCookies.h"
#include "core/Temporarily.h"
#include <gtest/gtest.h>

TEST(ObjTableCookies, NumbersComeFromTheFirstRowWithRoom)
{
    const Temporarily<uint32_t**> table(&gObjTable, nullptr);
    const Temporarily width(&gObjTableWidthLog2, 2), height(&gObjTableHeightLog2, 1);
    ObjTableObject objects[7];
    const uint32_t numbers[] = {1, 2, 3, 5, 6, 7, 0};  // the first slot of a row is never used for an object
    for (size_t i = 0; i < 7; i++) {
        ObjTableRegister(&objects[i], true);
        EXPECT_EQ(objects[i].number, numbers[i]);
    }
    EXPECT_FALSE(ObjTableTryMark(&objects[6]));

    ObjTableObject copy = objects[4];  // another object with the same number
    ObjTableRegister(&copy, false);
    EXPECT_EQ(ObjTableTryMark(&objects[4]), 1);
    ObjTableUnmark(&objects[4]);

    for (const size_t i : {1, 3, 0})
        ObjTableRegister(&objects[i], false);
    EXPECT_FALSE(ObjTableTryMark(&objects[1]));
    objects[1].number = 2;
    ObjTableRegister(&objects[1], false);  // the second time, nothing happens
    for (const uint32_t number : {1, 2, 5, 0}) {
        ObjTableRegister(&objects[6], true);
        EXPECT_EQ(objects[6].number, number);
    }
}
