#include "files/paths/PathErrors.h"
#include "files/paths/PathFunctions.h"
#include "text/strings/CString.h"

static bool FitsCharacter(uint8_t pattern, uint8_t character)
{
    return pattern == '?' ? character != '/' : ToLower(pattern) == ToLower(character);
}

int32_t FStrFitsPat(const uint8_t* pattern, const uint8_t* text, int32_t patternLength, int32_t textLength)
{
    if (patternLength < 0 || textLength < 0)
        return 0;
    bool fits = false;
    const MgErr err = CodeOf([&] {
        // fitting[i] says whether the pattern up to the current character matches the first i characters of
        // the text. Each character of the pattern takes one pass over the text, however many "*" there are.
        std::vector<uint8_t> fitting(size_t(textLength) + 1);
        fitting[0] = true;
        const uint8_t* const end = pattern + patternLength;
        for (const uint8_t* at = pattern; at != end; ++at) {
            if (*at == '*') {
                const bool crossesFolders = at + 1 != end && at[1] == '*';
                at += crossesFolders;
                for (int32_t i = 0; i < textLength; ++i)
                    fitting[i + 1] |= fitting[i] && (crossesFolders || text[i] != '/');
            } else {
                for (int32_t i = textLength; i > 0; --i)
                    fitting[i] = fitting[i - 1] && FitsCharacter(*at, text[i - 1]);
                fitting[0] = false;
            }
        }
        fits = fitting[textLength];
        return kNoErr;
    });
    return !err && fits;
}
