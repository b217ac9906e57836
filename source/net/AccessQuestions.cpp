#include "net/AccessQuestions.h"
#include "components/IJQMain.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/threads/Lock.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include <algorithm>
#include <deque>
#include <memory>
#include <span>

namespace {

struct Question {
    AccessRules rules;
    AccessRulesNow rulesNow;
    uint32_t ip;
    AccessAnswer answer;
    bool isAllowed = false;
};
using QuestionPtr = std::unique_ptr<Question>;

// Several threads: a stranger whose name server is silent doesn't keep out others.
class Questions {
public:
    void Add(QuestionPtr question);  // std::bad_alloc

private:
    static int32_t Run(void* self);
    void Serve();
    QuestionPtr Next();

    static constexpr int32_t kMostThreads = 8;
    Lock<"access questions"> m_lock;
    std::deque<QuestionPtr> m_waiting;
    int32_t m_threads = 0;  // each ends when nothing waits
};

}  // namespace

static bool Allow(const AccessRules& rules, uint32_t ip) { return rules.allow(rules.list, ip, rules.strict); }

static std::span<const uint8_t> BytesOf(UHandle list) { return list ? std::span<const uint8_t>(*list, DSGetHandleSize(list)) : std::span<const uint8_t>(); }

static bool StillHold(const Question& question)
{
    const LettingGo reserve;
    const AccessRules now = question.rulesNow();
    return now.strict == question.rules.strict && std::ranges::equal(BytesOf(now.list), BytesOf(question.rules.list));
}

static void Answer(void* posted, void*, void*, void*)
{
    const QuestionPtr question(static_cast<Question*>(posted));
    bool isOutdated = true;
    (void)CodeOf([&] { isOutdated = !StillHold(*question); });
    if (isOutdated)
        AskAccessList(std::move(question->rulesNow), question->ip, std::move(question->answer));
    else
        question->answer(question->isAllowed);
}

// Somebody waits for it. What can't be told for a second is never asked for: the engine has ended.
static void Tell(QuestionPtr question)
{
    const LettingGo reserve;
    const PostedCall call{.proc = Answer, .args = {question.get()}};
    for (int32_t tries = 0; tries < 100; tries++, ThSleep(10))
        if (!Component<IJQMain>::Get().WPostUserProc(call))
            return void(question.release());
}

QuestionPtr Questions::Next()
{
    const std::lock_guard hold(m_lock);
    if (m_waiting.empty()) {
        m_threads--;
        return nullptr;
    }
    QuestionPtr next = std::move(m_waiting.front());
    m_waiting.pop_front();
    return next;
}

void Questions::Serve()
{
    while (QuestionPtr question = Next()) {
        (void)CodeOf([&] { question->isAllowed = Allow(question->rules, question->ip); });
        Tell(std::move(question));
    }
}

int32_t Questions::Run(void* self)
{
    static_cast<Questions*>(self)->Serve();
    ThThreadDestroy(ThThreadGetCurrent());  // nobody waits for it
    return 0;
}

void Questions::Add(QuestionPtr question)
{
    bool needsThread = false;
    {
        const std::lock_guard hold(m_lock);
        m_waiting.push_back(std::move(question));
        needsThread = m_threads < kMostThreads;
        m_threads += needsThread;
    }
    ThThread thread = nullptr;
    if (needsThread && ThThreadCreate(&thread, Run, this, "Quormex Access Thread"))
        Serve();  // slow, but nobody is forgotten
}

void AskAccessList(AccessRulesNow rulesNow, uint32_t ip, AccessAnswer answer)
{
    bool isAllowed = false;
    const MgErr err = CodeOf([&]() -> MgErr {
        const LettingGo reserve;  // who is here already doesn't have to go because memory is short
        static Questions& questions = *new Questions;  // for ever: a look-up may outlast the engine
        AccessRules rules = rulesNow();
        if (HasHostNames(rules.list)) {
            questions.Add(QuestionPtr(new Question{std::move(rules), rulesNow, ip, answer}));
            return kInProgressErr;
        }
        isAllowed = Allow(rules, ip);
        return kNoErr;
    });
    if (err != kInProgressErr)
        answer(!err && isAllowed);
}

AccessRulesNow RulesOf(const JQContext* context, ServerAccess ContextConfig::* which)
{
    return [=] {
        AccessRules rules;
        if (!JQContext::IsValidContext(context))
            return rules;
        const ContextConfig& config = context->Config();
        rules.strict = which != &ContextConfig::tcp || config.tcpParanoid;
        if (const UHandle list = (config.*which).list)
            OrThrow(DSCopyHandle(rules.list.Slot(), list));
        return rules;
    };
}

template <auto kBuild> static AccessRules Built()
{
    AccessRules rules;
    OrThrow(kBuild(rules.list.Slot()));
    return rules;
}

AccessRules HostRules() { return Built<BuildHostAccessList>(); }

void AskWhetherHostMayConnect(uint32_t ip, AccessAnswer answer) { AskAccessList(HostRules, ip, std::move(answer)); }

void AskWhetherPanelClientMayWatch(uint32_t ip, AccessAnswer answer) { AskAccessList(Built<BuildPanelAccessList>, ip, std::move(answer)); }

void AskWhetherPanelClientMayControl(uint32_t ip, AccessAnswer answer)
{
    const auto rulesNow = [] {
        AccessRules rules = Built<BuildPanelAccessList>();
        rules.allow = TcpAccessHasCRight;
        return rules;
    };
    AskAccessList(rulesNow, ip, std::move(answer));
}
