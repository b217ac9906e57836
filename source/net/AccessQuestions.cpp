#include "net/AccessQuestions.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "net/Errands.h"
#include <algorithm>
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

}  // namespace

static bool Allow(const AccessRules& rules, uint32_t ip) { return rules.allow(rules.list, ip, rules.strict); }

static std::span<const uint8_t> BytesOf(UHandle list) { return list ? std::span<const uint8_t>(*list, DSGetHandleSize(list)) : std::span<const uint8_t>(); }

static bool StillHold(const Question& question)
{
    const LettingGo reserve;
    const AccessRules now = question.rulesNow();
    return now.strict == question.rules.strict && std::ranges::equal(BytesOf(now.list), BytesOf(question.rules.list));
}

static void Answer(const Question& question)
{
    bool isOutdated = true;
    (void)CodeOf([&] { isOutdated = !StillHold(question); });
    if (isOutdated)
        AskAccessList(question.rulesNow, question.ip, question.answer);
    else
        question.answer(question.isAllowed);
}

void AskAccessList(AccessRulesNow rulesNow, uint32_t ip, AccessAnswer answer)
{
    bool isAllowed = false;
    const MgErr err = CodeOf([&]() -> MgErr {
        const LettingGo reserve;  // who is here already doesn't have to go because memory is short
        AccessRules rules = rulesNow();
        if (HasHostNames(rules.list)) {
            const auto question = std::make_shared<Question>(std::move(rules), rulesNow, ip, answer);
            SendOnErrand([=] { question->isAllowed = Allow(question->rules, ip); }, [=] { Answer(*question); }, ErrandFor::kNewcomers);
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
