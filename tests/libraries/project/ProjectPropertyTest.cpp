/*
 * Sets typed values in the property bag of a project item and checks what comes back through the
 * matching getter, a wrong one, or none. The fixture adds one item below the root of a fresh
 * document and asks it for its bag, so the tests share nothing with each other. Some of them also
 * watch the document through an observer or its dirty flag, since a changed property can count as
 * a changed document. The last test passes by the bag and gives type names and texts straight to
 * the property class.
 */
#include "files/paths/PathFunctions.h"
#include "libraries/project/ProjectTesting.h"
#include "support/FailingMemory.h"

class ProjectPropertyTest : public ProjectTest {
protected:
    // Takes the getter as a member pointer, so that one helper serves texts, XML and references. A
    // refused call becomes the word "failed", which keeps it apart from a call that succeeds with
    // an empty text.
    std::string Text(int32_t (IjqProjectPropertyBag::*get)(const char16_t*, char16_t**), const char16_t* name)
    {
        OwnedText text;
        const int32_t result = (m_bag.Get()->*get)(name, text.Out());
        return Succeeded(result) ? Narrow(text.Get()) : "failed";
    }

    // Has to stay above m_bag: members are initialized in the order of their declaration, and
    // m_bag asks this item for its interface.
    ItemPtr m_item = Add(Root(), u"a");
    InterfacePtr<IjqProjectPropertyBag3> m_bag = InterfacePtr<IjqProjectPropertyBag3>::Ask(m_item.Get(), IID_IjqProjectPropertyBag3);
};

TEST_F(ProjectPropertyTest, IntegersAreReadEitherWayInAnyCase)
{
    uint32_t number = 0;
    int32_t integer = 0;
    double real = 0;
    // The case of a name doesn't matter, and signed and unsigned share the same 32 bits: -5 stored
    // as "SIZE" is read from "size" as 4294967291.
    EXPECT_EQ(m_bag->SetIntegerProperty(u"SIZE", -5, 1), kYesResult);
    EXPECT_EQ(m_bag->GetUnsignedIntegerProperty(u"size", &number), kYesResult);
    EXPECT_EQ(number, uint32_t(-5));
    EXPECT_EQ(m_bag->SetUnsignedIntegerProperty(u"size", 6, 1), kYesResult);
    EXPECT_EQ(m_bag->GetIntegerProperty(u"Size", &integer), kYesResult);
    EXPECT_EQ(integer, 6);
    // A property of another type is refused with the same result as one that doesn't exist, so
    // callers can't tell the two apart by the result.
    EXPECT_EQ(m_bag->GetDoubleProperty(u"Size", &real), kBadArgumentResult);
    EXPECT_EQ(m_bag->GetIntegerProperty(u"none", &integer), kBadArgumentResult);
    EXPECT_EQ(m_bag->SetIntegerProperty(nullptr, 1, 1), kNoMemoryResult);
}

TEST_F(ProjectPropertyTest, KeepsTextsAndBytes)
{
    EXPECT_EQ(m_bag->SetStringProperty(u"s", u"text", 1), kYesResult);
    EXPECT_EQ(Text(&IjqProjectPropertyBag::GetStringProperty, u"s"), "text");
    EXPECT_EQ(Text(&IjqProjectPropertyBag::GetXmlProperty, u"s"), "failed");
    // A null text is a value like others: the property stays, and can still be read as a text.
    EXPECT_EQ(m_bag->SetStringProperty(u"s", nullptr, 1), kYesResult);
    EXPECT_EQ(Text(&IjqProjectPropertyBag::GetStringProperty, u"s"), "");

    // The zero in front shows that the bytes go by their count and don't end at a zero.
    const uint8_t given[] = {0, 255, 3};
    uint8_t* bytes = nullptr;
    uint32_t size = 0;
    EXPECT_EQ(m_bag->SetBinaryProperty(u"b", 3, given, 1), kYesResult);
    ASSERT_EQ(m_bag->GetBinaryProperty(u"b", &size, &bytes), kYesResult);
    EXPECT_EQ(std::vector<uint8_t>(bytes, bytes + size), std::vector<uint8_t>(given, given + 3));
    // The getter hands over a buffer that the caller has to release with free.
    free(bytes);
}

TEST_F(ProjectPropertyTest, IsNotThereWithoutMemoryForItsValue)
{
    bool isSet = false;
    // Each round lets the allocations fail one step later, until the setter gets all it needs and
    // succeeds. HasFailure ends the loop after a failed check, as it might otherwise go on for
    // long.
    for (int32_t after = 0; !isSet && !HasFailure(); after++) {
        try {
            const FailingAllocation failing(after);
            isSet = Succeeded(m_bag->SetStringProperty(u"note", u"a text that takes memory of its own", 1));
        } catch (const std::bad_alloc&) {
        }
        // Whether the setter threw or returned an error, no half-made property may remain. The
        // failing allocation is out of scope by now, so it can't disturb this question.
        EXPECT_EQ(m_bag->HasProperty(u"note"), isSet ? kYesResult : kNoResult);
    }
}

TEST_F(ProjectPropertyTest, TheTwoKindsOfPathsStayApart)
{
    const PathRef path("/c/a/b.kq", PathRef::kStringUnix);
    m_bag->SetPathProperty(u"p", &path, 1);
    m_bag->SetPathPersistedRelativeProperty(u"r", &path, 1);
    Path read = nullptr;
    EXPECT_EQ(m_bag->GetPathProperty(u"r", &read), kBadArgumentResult);
    EXPECT_EQ(m_bag->GetPathPersistedRelativeProperty(u"p", &read), kBadArgumentResult);
    // Now each property is read by the getter of its own kind. Both give the caller a path to
    // destroy, equal to the one set even in case.
    for (bool relative : {false, true}) {
        EXPECT_EQ(relative ? m_bag->GetPathPersistedRelativeProperty(u"r", &read) : m_bag->GetPathProperty(u"p", &read), kYesResult);
        EXPECT_TRUE(read && read->IsEqual(path, kExactCase));
        FDestroyPath(&read);
    }
}

TEST_F(ProjectPropertyTest, OnlyPersistentOnesTell)
{
    CountingObserver observer;
    m_document->AddObserver(&observer);
    m_bag->SetIntegerProperty(u"n", 1, 1);
    EXPECT_EQ(observer.m_events[kDocumentChanged], 1);
    // Setting it again with 0 takes the persistence away from the existing property. Neither this
    // nor the deletion that follows is reported, so the count stays at 1.
    m_bag->SetIntegerProperty(u"n", 2, 0);
    EXPECT_EQ(m_bag->IsPersistent(u"n"), kNoResult);
    EXPECT_EQ(m_bag->DeleteProperty(u"n"), kYesResult);
    EXPECT_EQ(observer.m_events[kDocumentChanged], 1);
    EXPECT_EQ(m_bag->DeleteProperty(u"n"), kBadArgumentResult);
    m_bag->SetIntegerProperty(u"n", 1, 1);
    m_bag->DeleteAllProperties();
    EXPECT_EQ(m_bag->HasProperty(u"n"), kNoResult);
    // One event for the first value, one for setting it again, and one for deleting them all.
    EXPECT_EQ(observer.m_events[kDocumentChanged], 3);
    m_document->RemoveObserver(&observer);
}

// An observer may delete the very property whose change it is told of.
TEST_F(ProjectPropertyTest, APropertyMayGoWhileItChanges)
{
    struct : CountingObserver {
        int32_t OnDocumentEvent(ProjectDocumentEvent, IjqProjectData*) override
        {
            // The flag is set before the deletion, because deleting a persistent property raises
            // an event too and leads back here.
            if (!m_done)
                m_done = true, m_bag->DeleteAllProperties();
            return kYesResult;
        }
        IjqProjectPropertyBag* m_bag;
        bool m_done = false;
    } observer;
    observer.m_bag = m_bag.Get();
    m_document->AddObserver(&observer);
    // The setter succeeds although its property is gone when the observer returns, so it can't
    // rely on the property after telling.
    EXPECT_EQ(m_bag->SetStringProperty(u"s", u"a text that is longer than others", 1), kYesResult);
    EXPECT_EQ(m_bag->HasProperty(u"s"), kNoResult);
    m_document->RemoveObserver(&observer);
}

TEST_F(ProjectPropertyTest, ReferencesByPathBecomeThoseByID)
{
    ItemPtr target = Add(Root(), u"target");
    WideText id;
    Of(target)->GetAttribute(u"ID", &id);
    m_bag->SetRefProperty(u"r", u"/target", 1);
    // Clears the flag, so that the check below shows whether reading alone makes the document
    // dirty.
    m_document->SetDirty(0);

    OwnedText unresolved;
    // Neither of the two possible answers, so a 0 afterwards must come from the call.
    int32_t isID = 7;
    EXPECT_EQ(m_item->GetUnresolvedRefProperty(u"r", unresolved.Out(), &isID), kYesResult);
    EXPECT_EQ(isID, 0);
    // Goes around Out() and passes the place of the text already held, so the out pointer isn't
    // null on entry and the call has to refuse it. The cast relies on that pointer lying at the
    // start of the object.
    EXPECT_EQ(m_item->GetUnresolvedRefProperty(u"r", const_cast<char16_t**>(reinterpret_cast<char16_t* const*>(&unresolved)), &isID),
              kBadArgumentResult);
    // Reading the reference looks up the path and stores the ID of the item found in its place.
    // That is why the unresolved form is an ID from here on, without the document becoming dirty.
    EXPECT_EQ(Text(&IjqProjectPropertyBag::GetRefProperty, u"r"), Narrow(id.c_str()));
    EXPECT_EQ(m_item->GetUnresolvedRefProperty(u"r", unresolved.Out(), &isID), kYesResult);
    EXPECT_EQ(isID, 1);
    EXPECT_FALSE(IsDirty());

    target->Delete();
    EXPECT_EQ(Text(&IjqProjectPropertyBag::GetRefProperty, u"r"), "failed");
    OwnedText unchecked;
    // This getter doesn't look for the item, so it still succeeds after the deletion.
    EXPECT_EQ(m_bag->GetUnqualifiedRefProperty(u"r", unchecked.Out()), kYesResult);
    for (const char16_t* bad : {u"/nobody", u"{", u"{0C750917-83D7-9871-8909-A04ED6A8099X}", u"target"}) {
        m_bag->SetRefProperty(u"r", bad, 1);
        EXPECT_EQ(m_bag->GetRefProperty(u"r", unchecked.Out()), kFailedResult) << Narrow(bad);
    }
    m_bag->SetRefProperty(u"r", u"", 1);
    EXPECT_EQ(m_bag->GetRefProperty(u"r", unchecked.Out()), kYesResult);
    EXPECT_FALSE(unchecked);
}

TEST_F(ProjectPropertyTest, NamesAreCountedOut)
{
    m_bag->SetIntegerProperty(u"b", 1, 1);
    m_bag->SetIntegerProperty(u"A", 1, 0);
    InterfacePtr<IjqEnumPropertyTag> names, copy;
    ASSERT_EQ(m_bag->EnumProperties(names.Out()), kYesResult);
    char16_t* got[3] = {};
    uint32_t fetched = 9;
    // With two names, skipping both is refused and leaves the position where it was, so that
    // skipping one still works.
    EXPECT_EQ(names->Skip(2), kFailedResult);
    EXPECT_EQ(names->Skip(1), kYesResult);
    EXPECT_EQ(names->Clone(copy.Out()), kYesResult);
    names->Reset();
    EXPECT_EQ(names->Next(3, got, &fetched), kNoResult);
    ASSERT_EQ(fetched, 2u);
    EXPECT_EQ(Narrow(got[0]) + Narrow(got[1]), "Ab");
    fq::hyx::FreeArray(got[0]);
    fq::hyx::FreeArray(got[1]);
    // The copy was made after "A" and keeps its own position: it gives "b", whatever was done with
    // the first enumerator since. The count may be null when one name is asked for.
    EXPECT_EQ(copy->Next(1, got, nullptr), kYesResult);
    EXPECT_EQ(Narrow(got[0]), "b");
    fq::hyx::FreeArray(got[0]);
}

TEST_F(ProjectPropertyTest, ReadsWhatFilesHold)
{
    // Number texts are read leniently: blanks in front are skipped and reading stops at the first
    // odd character, so " \n-12x" gives -12. A value out of range fails and leaves 0, as
    // 2147483648 does, one above the largest signed number. An unsigned "-1" wraps around to
    // 0xFFFFFFFF instead. Only "PathRel" names the relative kind, "PathRelative" gives a plain
    // path.
    const struct { const char16_t* type; const char16_t* text; _jqProjectPropType kind; int32_t result; uint32_t number; } cases[] = {
        {u"Bool", u"TRUE", kBooleanProperty, kYesResult, 1},
        {u"Boolean", u"yes", kBooleanProperty, kYesResult, 0},
        {u"Int", u" \n-12x", kIntegerProperty, kYesResult, uint32_t(-12)},
        {u"Int", u"", kIntegerProperty, kYesResult, 0},
        {u"Int", u"2147483648", kIntegerProperty, kFailedResult, 0},
        {u"UInt", u"-1", kUnsignedProperty, kYesResult, 0xFFFFFFFF},
        {u"UInt", u"4294967296", kUnsignedProperty, kFailedResult, 0},
        {u"Binary", u"!!%#", kBinaryProperty, kYesResult, 0},
        {u"PathRel", u"a", kRelativePathProperty, kYesResult, 0},
        {u"PathRelative", u"a", kPathProperty, kYesResult, 0},
        {u"Text", u"a", kNoProperty, kYesResult, 0},
        {u"Dbl", u"1.5", kDoubleProperty, kYesResult, 0},
    };
    for (const auto& c : cases) {
        Data().Root()->DeleteAllProperties();
        CProjectDataProperty& property = *Data().Root()->FindOrCreateProperty(u"p", true);
        // The type has to be set before the text is parsed, as it decides how the text is read.
        property.SetTypeFromName(c.type);
        EXPECT_EQ(property.Type(), c.kind) << Narrow(c.type);
        EXPECT_EQ(property.ParseText(c.text), c.result) << Narrow(c.text);
        EXPECT_EQ(property.Number(), c.number) << Narrow(c.text);
    }
}
