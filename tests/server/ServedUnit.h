// An application with one unit, and a reference to the unit.
#pragma once
#include "context/ContextTesting.h"
#include "server/refs/KQRef.h"
#include "server/ThisApp.h"
#include "types/kinds/TestDatum.h"
#include "units/KQFactory.h"
#include "units/KQKinds.h"

// The reference is made from the unit and from the application's own reference, so it has to be
// deleted before either of them goes.
class ServedUnitTest : public ContextTest {
protected:
    ServedUnitTest() : m_context(Open("Props"))
    {
        // Joined with OR, a single failure is enough to miss kNoErr.
        EXPECT_EQ(gAppRefJar.Create() | gKQRefJar.Create() | ThMutexCreate(&gKQRefMutex, "gKQRefMutex"), kNoErr);
        m_self = std::make_unique<ThisApp>(m_context);
        Use(kStandardKQ);
    }
    ~ServedUnitTest() override
    {
        // The jars and the mutex are only taken down once the reference and the application are
        // gone.
        Forget();
        m_self.reset();
        gKQRefJar.Dispose(), gAppRefJar.Dispose();
        ThMutexDestroy(std::exchange(gKQRefMutex, nullptr));
        CloseJQContextObj(&m_context), m_main.RunPosted();
    }

    void Use(KQTypes kind)
    {
        // The reference belongs to the old unit, which the next line destroys.
        Forget();
        m_unit.reset(CreateKQOfKind(kind, LinkIdentity::LinkIdentityOrEmptyPath(QualifiedName("Pump.kq"), m_context, nullptr), nullptr));
        ASSERT_EQ(NewKQRefObj(m_unit.get(), m_self->GetSelfRef(), kKqroPlain, kKQRefPlain, &m_ref), kNoErr);
    }
    void Forget()
    {
        // Clears m_ref before the deletion, so that a second Forget does nothing, just like the
        // one in the first Use.
        if (m_ref && !DeleteKQRefObj(std::exchange(m_ref, nullptr)))
            ADD_FAILURE() << "the unit no longer had the reference";
    }

    AlignedTypes m_types;
    JQContext* m_context;
    std::unique_ptr<ThisApp> m_self;
    std::unique_ptr<Gexon> m_unit;
    KQRef* m_ref = nullptr;
};
