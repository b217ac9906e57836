// Classes with members that a test makes itself, without files of their own.
#pragma once
#include "classes/api/MemberItems.h"
#include "classes/ClassTesting.h"
#include "libraries/project/ItemTypeNames.h"
#include "types/kinds/containers/TDFunction.h"
#include "units/KQFactory.h"
#include "units/KQKinds.h"

inline TDR MethodPane(const TDR& terminal, uint32_t flags)
{
    TDWFunction pane(nullptr);
    EXPECT_EQ(pane.AppendEltTD(terminal), kNoErr);
    EXPECT_EQ(pane.AppendTerminalFlags(TerminalFlags(flags)), kNoErr);
    return pane.CheckIn();
}

class ClassMembersTest : public ClassTest {
protected:
    // Writes the file of a class. `{"draw.kq", true}` is a member whose calls are dispatched.
    void Write(const std::string& name, const std::string& parent, std::vector<ClassMember> members)
    {
        ClassFile file(name);
        file.parent = parent;
        file.members = std::move(members);
        file.Write();
    }
    // Makes the unit of that name as if it had been loaded. A name with a class, such as "A.jqclass:draw.kq", makes a member of it.
    Gexon* Unit(const std::string& name, bool isDispatched = false, const TDR& terminal = GetiL())
    {
        const LinkIdentity identity = Ident(name, "/c/" + Ident(name).FileName());
        Gexon* const unit = CreateKQOfKind(kStandardKQ, identity, nullptr);
        unit->SetCPTM(MethodPane(terminal, isDispatched ? uint32_t(kTerminalDynamicDispatch) : 0));
        EXPECT_TRUE(CreateKQLinkObj(&m_err, nullptr, unit, kKQLinkObjType, identity, false)) << m_err;
        if (const size_t colon = name.rfind(':'); colon != std::string::npos) {
            EXPECT_EQ(LinkRef::CompleteCreation(new KQToLibRef(Ident(name.substr(0, colon)), ObjectOf(unit)), nullptr, false), kNoErr);
        }
        return unit;
    }
    static KQLinkObj* ObjectOf(Gexon* unit) { return static_cast<KQLinkObj*>(unit->m_linkObj); }
    static void Unload(Gexon* unit)
    {
        const AutoCloseOperation closing(AutoCloseOperation::kDirect);
        EXPECT_EQ(unit->m_linkObj->RemoveNoRecurse(), kNoErr);
    }
    static UDClassAPILinkObj* API(const UDClassLibrary* library, InvokeUsage usage = kAPIMethod, const char* member = "draw.kq")
    {
        return library->APIs().FindClassAPI(usage, member, nullptr);
    }
    MemberKQItem* Member(UDClassLibrary* library, const std::string& name)
    {
        return static_cast<MemberKQItem*>(library->FindKQItem(Ident(library->Identity().GetDelimitedName() + ":" + name)));
    }
};
