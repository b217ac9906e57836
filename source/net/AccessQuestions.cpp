/*
 * Decides by an access list whether an address may connect, and hands the verdict to a callback.
 * AskAccessList fetches the current rules and answers inside the call if no host name is needed;
 * otherwise LookUp sends the check to an errand thread, and the callback runs later on the main
 * loop. Before such a late answer the rules are fetched again, and if they differ, the question
 * starts anew. A check that fails counts as a refusal.
 */
#include "net/AccessQuestions.h"
#include "context/JQContext.h"
#include "core/JQExcept.h"
#include "core/memory/LettingGo.h"
#include "core/times/Uptime.h"
#include "diagnostics/AlwaysLogged.h"
#include "diagnostics/DebugTools.h"
#include "diagnostics/RepeatedLines.h"
#include "net/DbgFmtAddr.h"
#include "net/Errands.h"
#include <algorithm>
#include <atomic>
#include <memory>
#include <span>
#include <vector>

namespace {

struct Asker {
    AccessRulesNow rulesNow;
    AccessAnswer answer;
};

struct Question {
    AccessRules rules;
    uint32_t ip;
    std::vector<Asker> askers;  // used only on the main loop
    bool isAllowed = false;
    // The errand thread writes isAllowed before it sets this, so whoever sees true here may read
    // isAllowed.
    std::atomic<bool> isAnswered = false;
};
using QuestionPtr = std::shared_ptr<Question>;

}  // namespace

void TellOfRefusal(const NCAddr& peer, const char* setting)
{
    static constinit RepeatedEvents onConsole;  // some clients try again every second
    const std::string line = TextOf(peer) + " may not connect: " + setting + " doesn't let it in";
    uint32_t leftOut;
    if (onConsole.Count(line, UptimeInSecs(), &leftOut) != RepeatedEvents::Place::kLeftOut)
        return TellUser(line, kDPrintf);
    const AlwaysLogged event;
    DBG_REPORT(kDPrintf, line.c_str());
}

static bool Allow(const AccessRules& rules, uint32_t ip) { return rules.allow(rules.list, ip, rules.strict); }

static std::span<const uint8_t> BytesOf(OrNull<UHandle> list) { return list ? std::span<const uint8_t>(*list,
    DSGetHandleSize(list)) : std::span<const uint8_t>(); }

static bool AreSame(const AccessRules& a, const AccessRules& b)
{
    // Compares the lists' bytes, because fetching the rules again makes a new handle. A null list
    // equals an empty one.
    return a.strict == b.strict && a.allow == b.allow && std::ranges::equal(BytesOf(a.list), BytesOf(b.list));
}

static void Answer(const Question& question, const Asker& asker)
{
    // Stays true if the rules can't be fetched, so that the question is asked anew instead of
    // being answered by rules that may no longer hold.
    bool isOutdated = true;
    (void)CodeOf([&] {
        const LettingGo reserve;
        isOutdated = !AreSame(asker.rulesNow(), question.rules);
    });
    if (isOutdated)
        AskAccessList(asker.rulesNow, question.ip, asker.answer);
    else
        asker.answer(question.isAllowed);
}

// Finds an open question about the same address. A client that connects again and again while its name is being looked up thus occupies
// only one thread.
static QuestionPtr FindOpenQuestion(std::vector<std::weak_ptr<Question>>& open, const AccessRules& rules, uint32_t ip)
{
    std::erase_if(open, [](const auto& question) { return question.expired(); });
    // An answered question takes no more askers: answerAll may be walking through that vector when
    // Answer asks anew and gets back here.
    for (const auto& each : open)
        if (const QuestionPtr question = each.lock(); question && !question->isAnswered && question->ip == ip && AreSame(question->rules, rules))
            return question;
    return nullptr;
}

static void LookUp(AccessRules rules, uint32_t ip, const Asker& asker)
{
    static std::vector<std::weak_ptr<Question>> open;
    if (const QuestionPtr same = FindOpenQuestion(open, rules, ip))
        return same->askers.push_back(asker);
    const QuestionPtr question(new Question{std::move(rules), ip, {asker}});
    // Makes room first, so that push_back can't throw once the errand is on its way. Else
    // AskAccessList would refuse at once, and answerAll would answer the same asker a second time.
    open.reserve(open.size() + 1);
    const auto work = [=] {
        question->isAllowed = Allow(question->rules, ip);
        question->isAnswered = true;
    };
    const auto answerAll = [=] {
        question->isAnswered = true;  // set here as well, because the work may have failed for lack of memory
        for (const Asker& each : question->askers)
            (void)CodeOf([&] { Answer(*question, each); });  // if one answer fails, the others are still given
    };
    SendOnErrand(work, answerAll, ErrandFor::kNewcomers);
    open.push_back(question);
}

void AskAccessList(AccessRulesNow rulesNow, uint32_t ip, AccessAnswer answer)
{
    bool isAllowed = false;
    const MgErr err = CodeOf([&]() -> MgErr {
        const LettingGo reserve;  // a client that is already connected isn't disconnected because memory is short
        AccessRules rules = rulesNow();
        if (NeedsNames(rules.list, ip, rules.strict)) {
            // Passes copies, because `answer` is still needed below if LookUp throws.
            LookUp(std::move(rules), ip, {rulesNow, answer});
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
        // Checked at each call, since the rules are fetched again after a look-up and the context
        // may have ended meanwhile.
        if (!JQContext::IsValidContext(context))
            return rules;
        const ContextConfig& config = context->Config();
        // Rules other than those of `tcp` are always strict; for `tcp` the configuration decides.
        rules.strict = which != &ContextConfig::tcp || config.tcpParanoid;
        // Copies the list, so that an errand thread doesn't read the configuration's own handle.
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
        // The list is the same as for watching, but another test decides.
        rules.allow = TcpAccessHasCRight;
        return rules;
    };
    AskAccessList(rulesNow, ip, std::move(answer));
}
