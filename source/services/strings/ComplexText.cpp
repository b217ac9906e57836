#include "services/strings/ComplexText.h"
#include "text/numbers/KCode.h"
#include "text/numbers/NumberScan.h"
#include "text/numbers/TextToNum.h"

int32_t MeasureComplexToken(const uint8_t* text, int32_t length, uint8_t decimalPoint)
{
    TextCursor cursor(text, length);
    char sign = 0;
    if (!SkipRealNumber(cursor, decimalPoint, &sign))
        return 0;
    const int32_t end = cursor.Position();
    SkipBlanks(cursor);
    if (SkipWord(cursor, "i"))
        return cursor.Position();
    if ((cursor.Peek() == '+' || cursor.Peek() == '-') && SkipRealNumber(cursor, decimalPoint, &sign)) {
        SkipBlanks(cursor);
        if (SkipWord(cursor, "i"))
            return cursor.Position();
    }
    return end;
}

int32_t ReadComplex(const uint8_t* text, int32_t length, int32_t numType, void* value, uint8_t decimalPoint)
{
    const int32_t token = MeasureComplexToken(text, length, decimalPoint);
    int16_t kCode = kDefaultKCode;
    return token && NarrowStringToNumCore(text, token, numType, value, &kCode, decimalPoint) ? token : 0;
}
