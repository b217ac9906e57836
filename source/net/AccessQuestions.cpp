#include "net/AccessQuestions.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/threads/Lock.h"
#include "core/threads/ThEvent.h"
#include "core/threads/ThThread.h"
#include "headless/interfaces/IJQMain.h"
#include "net/AccessLists.h"
#include <deque>
#include <memory>

namespace {

struct Question {
    AutoDSHandle<UHandle> list;
    uint32_t ip;
    bool strict;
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

static void Answer(void* posted, void*, void*, void*)
{
    const QuestionPtr question(static_cast<Question*>(posted));
    question->answer(question->isAllowed);
}

// Without memory for it, somebody may give some back. What can't be told for a second is never asked for: the engine has ended.
static void Tell(QuestionPtr question)
{
    const PostedCall call{.proc = Answer, .args = {question.get()}, .loopKind = 0, .level = PostLevel::kAny};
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
        (void)CodeOf([&] { question->isAllowed = TcpAccessCheck(question->list, question->ip, question->strict); });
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

void AskAccessList(UHandle list, uint32_t ip, bool strict, AccessAnswer answer)
{
    static Questions& questions = *new Questions;  // for ever: a look-up may outlast the engine
    if (!HasHostNames(list))
        return answer(TcpAccessCheck(list, ip, strict));
    const MgErr err = CodeOf([&] {
        QuestionPtr question(new Question{AutoDSHandle<UHandle>(), ip, strict, answer});
        OrThrow(DSCopyHandle(question->list.Slot(), list));
        questions.Add(std::move(question));
    });
    if (err)
        answer(false);
}

void AskWhetherHostMayConnect(uint32_t ip, AccessAnswer answer)
{
    AutoDSHandle<UHandle> list;
    if (BuildHostAccessList(list.Slot()))
        return answer(false);
    AskAccessList(list, ip, true, std::move(answer));
}
