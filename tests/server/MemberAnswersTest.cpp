// The answers for properties and methods that this engine doesn't have. Clients decide by the error what to do.
#include "objects/JQObjClasses.h"
#include "server/methods/AppMethodTable.h"
#include "server/methods/KQMethodTable.h"
#include "server/properties/AppPropertyTable.h"
#include "server/properties/KQPropertyTable.h"
#include "server/ServedUnit.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include <array>
#include <set>
#include <sstream>

namespace {

// The values of both enumerations appear as numbers in the message of a failed check: "0 1 133" is
// the writing of the application's property 133.
enum Whose { kApp, kUnit };
enum Access { kRead, kWrite, kCall };

// The numbers of applications' members end at 245 and 2398, those of units' members at 686 and 1180. Members that aren't listed here work.
struct Refused {
    Whose whose;
    Access access;
    // The answer that is expected. 0 means that the request must return no error, even though the
    // member is listed among the exceptions.
    MgErr err;
    // Single numbers and runs, separated by spaces. Both ends of a run belong to it, so "134-135"
    // stands for two numbers.
    const char* numbers;
};

// Reading, writing and calling have rows of their own, as one member may answer them differently:
// the unit's property 613 refuses to be read with 53, but isn't listed for writing. Some runs go
// past the last member on purpose. 246-248 and 687-689 belong to no property and get 1028, while
// 2399-2401 and 1181-1183 belong to no method and get 1036.
constexpr Refused kRefused[] = {
    {kApp, kRead, 0, "62 105 129-130 133 136 146 238"},
    {kApp, kRead, 53, "132 134-135 137 142"},
    {kApp, kRead, 1028,
     "35 64 76 81 86 92 97 108-109 121 123 138 149 154 172 174 187-188 192 195-197 199-201 203-204 207 "
     "214 216 225-226 229 246-248"},
    {kApp, kRead, 1043,
     "9-24 29 31 33 36-38 41-45 54 68 70-75 80 85 91 100-102 110-120 124-128 147 155-169 171 173 177-178 185 190-191 198 202 "
     "218 221 224 227-228 231-233 236-237 239-244"},
    {kApp, kWrite, 0, "133"},
    {kApp, kWrite, 53, "137"},
    {kApp, kWrite, 1028,
     "0 2-8 25 28-30 33-35 55-62 64-66 68-71 75-76 79-81 84-87 89-90 92 94-95 97 99 101 103-105 "
     "108-109 121-132 134-136 138-146 149 154 157 161 164 172 174 177-178 181-182 185-188 190-192 195-201 203-216 222-226 "
     "229 232-233 236 238 240 242 245-248"},
    {kApp, kWrite, 1029, "158 160 163 165 173 179-180 184 220-221"},
    {kApp, kWrite, 1043,
     "1 9-24 31 36-38 41-45 54 72-74 91 100 102 110-120 147 155-156 159 162 166-169 171 175 193-194 202 217-218 227-228 "
     "230-231 237 239 241 243-244"},
    {kUnit, kRead, 53, "502 534 538 553 558 613 627 631-634"},
    {kUnit, kRead, 1013, "509-511 513-517 575"},
    {kUnit, kRead, 1028, "497-499 519 591 602-607 609 624 636 656 662 666 669-670 687-689"},
    {kUnit, kRead, 1043,
     "503 505-508 512 520 527-533 535-536 539 542-543 548 552 556 560 563-564 566-568 570-574 578-581 583-590 592-596 601 608 610 "
     "615-616 622 625-626 628-630 635 638 647 649-650 661 663 665 668 671-676 682-686"},
    {kUnit, kWrite, 53, "532-533 550-551 553 558 627 635"},
    {kUnit, kWrite, 1028,
     "497-499 519 547-548 566 571-574 591 599 602-607 609 614-616 618 622 624-626 630-634 636-637 640-641 645-646 648 "
     "656-659 661-664 666 669-675 677 679 681 683 685 687-689"},
    {kUnit, kWrite, 1029, "501 537-546 557 560 562 565 569 576 617 623 639 642 676"},
    {kUnit, kWrite, 1043,
     "500 502-503 505-514 518 520-521 524-531 535-536 549 552 554-556 559 563-564 567-568 570 575 577-581 583-590 592-596 598 "
     "601 608 610 619-620 628-629 638 647 649-655 660 665 667-668 682 684 686"},
    {kApp, kCall, 0, "2014 2027 2039 2067 2076-2077 2080 2085 2095-2096 2101-2103 2131-2132 2195 2201-2202 2328 2349 2355 2357"},
    {kApp, kCall, 53, "2097-2100 2163-2164 2167-2172 2174-2177 2185 2190-2191 2199-2200 2318 2390"},
    {kApp, kCall, 1036,
     "1997-2004 2010 2012-2013 2021 2023 2032 2055 2063 2081-2082 2084 2093-2094 2104 2119 2122 2125 2153-2155 2159-2161 "
     "2165-2166 2173 2193-2194 2203 2209-2304 2306 2311-2312 2320-2323 2399-2401"},
    {kApp, kCall, 1043,
     "2005-2009 2011 2015-2017 2020 2024-2026 2029 2031 2033 2035-2037 2042-2043 2045 2047-2049 2051-2052 2057-2062 2064-2065 "
     "2068 2070-2075 2086-2090 2105 2114-2118 2121 2123-2124 2126 2128-2130 2133-2137 2144-2146 2149-2152 2157 2162 "
     "2178-2179 2181 2186 2188-2189 2192 2196-2197 2204-2208 2307-2310 2313-2316 2319 2324-2326 2329 2331-2337 "
     "2340-2348 2350-2354 2356 2359-2374 2377-2383 2385-2387 2389 2391 2393-2395 2397-2398"},
    {kApp, kCall, 1072, "2338-2339"},
    {kUnit, kCall, 0, "1042 1083-1084 1152-1156"},
    {kUnit, kCall, 53, "1005 1019"},
    {kUnit, kCall, 1000, "1016 1059 1062 1068"},
    {kUnit, kCall, 1036,
     "997-999 1013-1015 1017 1030 1078 1085 1088 1104 1109 1115 1117-1119 1121-1123 1141-1142 1159 1162-1167 1175-1178 "
     "1181-1183"},
    {kUnit, kCall, 1043,
     "1000-1002 1006-1008 1011 1018 1022-1029 1031-1032 1040-1041 1043-1044 1046-1049 1054-1056 1058 1060-1061 1063-1067 "
     "1069-1071 1074-1075 1077 1079-1082 1086-1087 1089-1103 1105-1106 1108 1110-1114 1116 1120 1124-1126 1128-1129 1131 "
     "1133-1135 1137-1140 1143-1145 1147 1149 1157-1158 1160-1161 1168-1169 1171 1173-1174 1179-1180"},
};

class MemberAnswers : public ServedUnitTest {
protected:
    // Sends one request with a single entry and reduces its result to one error. Methods return
    // theirs directly, while a property's error may be in either of two places.
    MgErr Ask(Whose whose, Access access, uint32_t number)
    {
        // Serves both directions: a read puts its value here, and a write takes zeros from here.
        uint8_t value[64] = {};
        JQObjParamRec entry;
        // Used for methods only. Its parameter is then still in its default state, without a
        // number or a place for data.
        const JQMethCallRec call{.method = int32_t(number), .count = 1, .parameters = &entry, .caller = kLocalCaller};
        MethodOutcome called{.mayWait = false};
        if (access == kCall)
            return whose == kApp ? m_self->AppDoMethod(0, call, &called) : m_self->KQDoMethod(m_ref, call, &called);
        entry.id = number, entry.data = value, entry.flags = access == kRead ? kParamIsRead : kParamIsWritten;
        VectorOutcome outcome;
        const PropertyCall property{{&entry, 1}, kLocalCaller};
        const MgErr err = whose == kApp ? m_self->AppAttrVector(0, property, &outcome) : m_self->KQAttrVector(m_ref, property, &outcome);
        // An error of the call itself comes first. If the call succeeded, its only entry may still
        // have failed, and that error is found in the outcome alone.
        return err ? err : outcome.error;
    }
};

TEST_F(MemberAnswers, StayAsTheyAre)
{
    // The same application and unit answer all these requests, so none of them may end the unit or
    // change what a later number answers.
    for (const auto& [whose, access, err, numbers] : kRefused) {
        std::istringstream runs(numbers);
        for (uint32_t first; runs >> first;) {
            uint32_t last = first;
            // After "129" the next character is '-', which is skipped, and 130 becomes the last
            // number. After "62" it is a space, so the run is that one number. At the end of the
            // text peek finds nothing and the next extraction ends the loop.
            if (runs.peek() == '-')
                runs.ignore(), runs >> last;
            for (uint32_t number = first; number <= last; number++)
                EXPECT_EQ(Ask(whose, access, number), err) << whose << " " << access << " " << number;
        }
    }
}

// If two tables had a row with the same number, one of the rows would never be found. Numbers from 10000 on are free for new members of any class.
template <class Tables, class Owner> void ExpectOneRowEach(const Tables& tables, int32_t classId, Owner owner)
{
    // One set for all the tables of a call, so that a number is also found twice when its rows are
    // in different tables.
    std::set<uint32_t> numbers;
    for (const auto& table : tables)
        for (const auto& row : table) {
            EXPECT_TRUE(numbers.insert(row.number).second) << row.number;
            // Numbers below 10000 must also be known to the general lookup as members of this
            // class. A row that the lookup doesn't know is reported by its number.
            EXPECT_TRUE(row.number >= 10000 || owner(classId, row.number)) << row.number;
        }
}

TEST(MemberTables, HaveEachNumberOfTheirClassOnce)
{
    // Each call starts with an empty set, so properties and methods, or members of different
    // classes, may share numbers. The tables of one call need the same type, because std::array
    // deduces a single element type from them.
    ExpectOneRowEach(std::array{AppInfoProperties(), AppSettingProperties(), AppNetworkProperties()}, kClassApplication, FindPropertyOwner);
    ExpectOneRowEach(std::array{KQInfoProperties(), KQFlagProperties()}, kClassUnit, FindPropertyOwner);
    ExpectOneRowEach(std::array{AppContextMethods(), AppDataMethods(), AppFileMethods()}, kClassApplication, FindMethodOwner);
    ExpectOneRowEach(std::array{KQRunMethods(), KQValueMethods(), KQTagMethods(), KQLinkMethods()}, kClassUnit, FindMethodOwner);
}

}  // namespace
