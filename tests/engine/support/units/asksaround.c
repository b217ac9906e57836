/*
 * Checks queries about the running program, its references, the machine and fixed-point division
 * against known answers. Main runs four independent groups. Results often start as 7, so a call
 * that writes nothing is told apart from one that writes 0. Some checks expect an error: those
 * calls must refuse in a fixed way rather than do work.
 */
#include "Checks.h"
#include "asksaround.h"

enum { kBadArgument = 1, kNotSupported = 53, kAutomationErr = 3001, kGone = 1026, kWhole = -1 };

static void AskOfItself(void)
{
    enum { kReentrant = 2, kSerial = 3 };
    int count = 0, size = 0;
    /* 13 is the length of the single name, without a closing zero. */
    CHECK(!GetCallChain(gDataSpace, &names, &count, &size) && count == 1 && size == 13 && (*names)->size[0] == 1 && IsText((*names)->items[0], "asksaround.kq"));
    CHECK(GetSubKQCallClass(gDataSpace) == kSerial);
    CHECK(!JQObjGetThisKQRef(gDataSpace->unit, &own) && own && !JQObjGetThisKQRef(gDataSpace->unit, &another) && CompareKQRefs(own, another));
    CHECK(GetDSFromRef(own, 1) == gDataSpace && !GetDSFromRef(0, 1) && !CompareKQRefs(own, 0));
    /* Releasing through the pointer sets the variable to 0, so a second release finds nothing to
       do and still succeeds. */
    CHECK(!KQRefPtrRelease(&another) && !another && !KQRefPtrRelease(&another) && !KQRefPtrRelease(0));
    CHECK(!PostKQRefRelease(own) && !PostKQRefRelease(0));
    CHECK(!JQObjGetThisAppRef(gDataSpace->unit, &own) && own && !JQObjGetThisAppRef(gDataSpace->unit, &another) && CompareJQAppRefs(own, another));
    /* Both fetches may give the same reference, and then it is released only once. */
    CHECK(!CompareJQAppRefs(own, 0) && !ReleaseJQAppRef(own) && (own == another || !ReleaseJQAppRef(another)));
    CHECK(CompareProjRefs(0, 0) && !CompareProjRefs(1, 2) && !CompareSceneRefs(1, 1) && !CompareJQObjRefs(1, 2));
    unsigned isSame = 7;
    EventToEventTypeEnum(0, &isSame);
    CHECK(isSame != 7);
    CHECK(!RTMGetCurKQsMenu(0, &own) && !own);
}

/* References that are converted from and to names. */
static void UseNames(void)
{
    SetText(&word, "pump");
    CHECK(!InitArray(MAP, TypeOf_word, &word, &names, 1, (int[]){2}));
    SetText(&(*names)->items[1], "valve");
    CHECK(!CpyCvtStrArrayToUDRefnumArrayDSTM(MAP, TypeOf_tags, &names, &tags) && tags && (*tags)->size[0] == 2);
    /* A tag is itself the address of its object, so pump is the same value as a pointer. */
    tag = (*tags)->items[0];
    const void* const pump = (void*)tag;
    CHECK(tag && !FindRefObj(*word, &twin, MAP, TypeOf_tag) && twin == tag);
    CHECK(RefObjNameLength(pump, 0) == 4 && ResourceObjNameLength(pump) == 4 && !CopyRsrcObjNameToStr(pump, &text, kWhole) && IsText(text, "pump"));
    CHECK(!CompareRefObjNames(pump, (void*)twin, 1, 0) && CompareRefObjNames(pump, (void*)(*tags)->items[1], 1, 0) < 0);
    /* A last argument of 1 turns the order round: pump now comes after valve. */
    CHECK(CompareRefObjNames(pump, (void*)(*tags)->items[1], 1, 1) > 0);
    SetText(&text, "PUMP");
    /* The third argument makes case matter: with 0 pump equals PUMP, with 1 it sorts after it, as
       small letters have higher codes. */
    CHECK(!CompareRefObjNameWithText(pump, text, 0, 0) && CompareRefObjNameWithText(pump, text, 1, 0) > 0 && !CompareRefObjNameWithPStr(pump, "\4pump", 1, 0));
    CHECK(!CpyCvtUDRefnumArrayToStrArrayDSTM(MAP, TypeOf_tags, &tags, &told, 0) && (*told)->size[0] == 2 && IsText((*told)->items[1], "valve"));
    FreeValue(TypeOf_tags, &tags, sizeof tags);
    /* Both equal the first item of tags, which was just freed, so they must not outlive it. */
    tag = twin = 0;
}

static void AskOfTheMachine(void)
{
    unsigned all = 0, packages = 0, cores = 0, threads = 0, size = 7, line = 7;
    JQProcessorHierarchy(&all, &packages, &cores, &threads);
    CHECK(all && all == packages * cores * threads && JQCurrProcessorID() >= 0 && JQNumCacheLevels() <= 4);
    JQDataCacheSizesForLevel(4, &size, &line);
    CHECK(!size && !line);
    char pages[] = "abcdef";
    SwapBlock(pages, pages + 3, 3);
    /* The two halves trade places within one buffer, so abcdef becomes defabc. Clearing 4 bytes
       from index 1 then leaves just the outer letters. */
    CHECK(AreBytes(pages, "defabc", 6));
    ClearMem(pages + 1, 4);
    CHECK(pages[0] == 'd' && !pages[1] && !pages[4] && pages[5] == 'c');
    char address[256] = {0};
    unsigned ip = 0;
    /* \011 is octal for 9, the length byte before the 9 characters of the address. An octal escape
       ends after three digits, so the 127 stays text. The comparison covers length and characters,
       10 bytes. */
    CHECK(!NCStrToIPArray("\011127.0.0.1", &ip, 0) && ip == 0x7F000001 && !NCIPToStr2(ip, address, 1) && AreBytes(address, "\011127.0.0.1", 10));
    const unsigned group = 0xEF010203;
    const unsigned short hops = 0;
    struct { unsigned local[20]; const unsigned* group; const unsigned short* hops; } multicast = {{0}, &group, &hops};
    CHECK(!UDPMOpenCover(&multicast, &own) && own && !NCClose(own));
    double first = 0, second = 0;
    unsigned seed[64] = {0};
    RandomGenInitState(seed);
    RandomGenWithState(&first, seed);
    RandomGenWithState(&second, seed);
    CHECK(first >= 0 && first < 1 && second >= 0 && second < 1 && first != second);
    CHECK(GetResourceIndex("RIO0") == -1 && ReleaseResourceIndex("RIO0") == -1);
    const int system = StartNewExtraESystem();
    /* Stopping works once; the second stop of the same system returns 1. */
    CHECK(system != -1 && !StopExtraESystem(system) && StopExtraESystem(system) == 1);
    CHECK(DBConvertVarToData() == kNotSupported && AutoInvoke() == kAutomationErr && AutoPropGet() == kAutomationErr && AutoPropSet() == kAutomationErr);
    CHECK(AutoOpen(MAP, TypeOf_value) == kBadArgument && !AutoClose(MAP, TypeOf_value, &value) && ConvertToOLEVariant() == kBadArgument);
    CHECK(ConvertToJQDataDSTM() == kNotSupported && OleVariantCreateForAutoCall() == kBadArgument);
    CHECK(!SetOLEVariantErrorIOClust(&failure, 1, 5, 0, 0, 0) && failure.code == 5);
}

static void DivideFixedPoint(void)
{
    unsigned over = 7, high = 7, low = 7, dropped = 7;
    unsigned char isOver = 7;
    /* 1/3 moved up by 16 bits is 21845 and a third: 0x5555, with the third left in dropped. There
       0x80000000 stands for exactly a half, as 3/2 shows next. */
    RTFXPDiv32by16(1, 0, 0, 3, 0, 0, &over, &high, &low, -16, &dropped);
    CHECK(!over && !high && low == 0x5555 && dropped && dropped < 0x80000000);
    RTFXPDiv32by16(3, 0, 0, 2, 0, 0, &over, &high, &low, 0, &dropped);
    CHECK(low == 1 && dropped == 0x80000000);
    RTFXPDiv64by32(0xFFFFFFFF, -6, 0, 1, 3, 0, 0, &over, &high, &low, 0, &dropped);
    /* -6/3 is -2, with the sign carried through both upper words. */
    CHECK(over == 0xFFFFFFFF && high == 0xFFFFFFFF && low == -2u && !dropped);
    RTFXPDiv64by64(0, 7, 0, 0, 0, 0, 0, 0, &over, &high, &low, 0, &dropped);
    /* Dividing by zero gives the largest positive value instead of failing. */
    CHECK(over == 0x7FFFFFFF && !high && !low && !dropped);
    RTFXPFloat64ToFXP(&high, &low, &isOver, 16, 8, 1, 1, 0, 1.5);
    /* 8 of the 16 bits are for the whole part, which leaves 8 for the fraction: 1.5 * 256 = 0x180. */
    CHECK(!high && low == 0x180 && !isOver);
    RTFXPFloat32ToFXP(&high, &low, &isOver, 16, 8, 0, 1, 0, __builtin_nanf(""));
    /* NaN becomes 0 and isn't reported as overflow. */
    CHECK(!high && !low && !isOver);
    const unsigned extended[] = {0x3FFF8000, 0, 0, 0};  /* 1.5 */
    RTFXPFloatExtToFXP(extended, &high, &low, &isOver, 16, 8, 1, 1, 0);
    CHECK(!high && low == 0x180 && !isOver);
    unsigned scratch[64];
    RTFXPSqrt(0, 144, 0, 63, &over, &high, &low, 0, &dropped, scratch, sizeof scratch);
    CHECK(!over && !high && low == 12 && !dropped);
}

ResumePoint Main(struct QElement* element)
{
    AskOfItself();
    UseNames();
    AskOfTheMachine();
    DivideFixedPoint();
    return ChecksAreDone();
}
