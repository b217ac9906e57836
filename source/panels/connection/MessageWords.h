// The contents of words 5 to 11 of message headers, for each kind of message. Words that a struct doesn't name are 0, and so are all
// words of messages without a struct.
#pragma once
#include "context/IKQExecutionState.h"
#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>

using FPWords = std::array<uint32_t, 7>;

template <class Said> using FPFirstWords = std::array<uint32_t, sizeof(Said) / sizeof(uint32_t)>;

template <class Said> Said WordsAs(const FPWords& words)
{
    FPFirstWords<Said> first;
    std::copy_n(words.begin(), first.size(), first.begin());
    return std::bit_cast<Said>(first);
}
template <class Said> FPWords WordsFor(const Said& said)
{
    FPWords words{};
    std::ranges::copy(std::bit_cast<FPFirstWords<Said>>(said), words.begin());
    return words;
}

// -- Connections
struct FPConnectWords {  // kFPConnectRequest
    uint32_t version = 0, zero = 0, protocol = 0;
};
struct FPConnectReplyWords {
    uint32_t zeros[3]{}, processor = 0;  // the processor that units are compiled for
};

// -- Panels. The panel element is always the first word
struct FPValueWords {  // kFPSetControlValues, kFPControlValue
    int32_t element = 0;
    uint32_t length = 0, charts = 0;  // length of the value in the data; which charts follow it
};
struct FPChartWords {  // kFPPanelEvent, kFPChartReset, kFPStripChartRec
    int32_t element = 0, chart = 0;
    uint32_t isReady = 0;  // for kFPStripChartRec
};
struct FPDefaultsWords {  // kFPKQMessage
    int32_t direction = 0;
};
struct FPControlWords {  // kFPControlGranted
    uint32_t answer = 0;  // 0 no, 1 later, 2 yes
};
struct FPControlTimeWords {
    uint32_t seconds = 0;
};
struct FPGiveUpControlWords {
    uint32_t takes = 0;  // FPObserver::kTookControl: the client gets control instead of giving it up
};

// -- Questions. The answer repeats the number of its question
struct FPQuestionWords {  // kFPOpenSubKQ, kFPSubKQShown, kFPCloseSubKQ, kFPRequestedKQDownload, and all answers
    uint32_t question = 0;
    uint32_t flags = 0;  // flags of the call
};
struct FPDialogAnswerWords {
    uint32_t question = 0, button = 0;
};
struct FPObjectCallWords {  // kFPAttrVector
    uint32_t size = 0, object = 0, isRead = 0;  // length of the request in the data; the client's number for the object; whether it reads
};
// kFPAttrVectorReply. `offset` tells where the objects begin that the values refer to. `made` is the client's number for the object
// that was asked, if it had none before.
struct FPObjectAnswerWords {
    uint32_t offset = 0, made = 0;
};

// -- Units
struct FPKQStateWords {
    uint32_t instrState = 0;
    KQExecState execState = kKQBad;
    uint32_t running = 0;
};
struct FPSetStateWords {  // kFPSetKQFlags, kFPSetAfterProbes
    uint32_t instrState = 0, execState = 0;
};
struct FPReservedWords {  // kFPKQReserved
    uint32_t zero = 0, runs = 0;
};
struct FPInsideWords {  // kFPClientDownloadSubKQAck
    uint32_t zero = 0, owner = 0;  // the unit inside whose panel this one is shown
};

// -- Debugging
struct FPProbeWords {  // kFPProbeValue, kFPGetProbeValue, kFPProbeValueReply
    int32_t probe = 0;
    uint32_t length = 0;
};
struct FPNodeFlagsWords {  // kFPChangeNodeDbgFlags
    int32_t node = 0, flags = 0;
    uint32_t on = 0;
};
struct FPCallerFlagsWords {  // kFPSetCallerFlags
    uint32_t flags = 0;
    int32_t node = 0;
};
struct FPCallerWords {  // kFPCallerReply
    uint32_t zero = 0;
    int32_t node = 0;
    uint32_t alsoZero = 0, caller = 0;
};
