// How the object manager opens variables, and its questions about them.
#include "types/core/variants/JqVariant.h"
#include "variables/addresses/AddressCalls.h"
#include "variables/objects/Search.h"
#include "variables/objects/StaticConfig.h"
#include "variables/objects/TagCalls.h"
#include "variables/objects/TagOpen.h"
#include "variables/objects/VariableClasses.h"
#include "variables/objects/WithFileVariables.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

using TagOpen = WithFileVariables;
using TagCalls = WithFileVariables;

TEST_F(TagOpen, OpensWhatIsOfTheClass)
{
    using Opener = MgErr (*)(const LStrHandle*, LStrHandle, LStrHandle, uint32_t*, const uint32_t*);
    // The routine sets the class that is wanted, and the address decides what is found there. A
    // folder opens as VariableObject but not as Variable. The code 1018 is expected for an address
    // with nothing there, for another scheme, and for an address without a scheme whose class
    // doesn't imply one.
    struct {
        Opener open;
        const char* address;
        MgErr err;
    } const cases[] = {
        {fq_variable_dynamic_FileVariable_TagOpen, "/level", kNoErr},  // the class implies the scheme
        {fq_variable_dynamic_VariableObject_TagOpen, "fq.var.file:/folders/a", kNoErr},
        {fq_variable_dynamic_Variable_TagOpen, "fq.var.file:/folders/a", kOtherClassErr},
        {fq_variable_dynamic_WSQVariable_TagOpen, "fq.var.file:/level", kOtherClassErr},
        {fq_variable_dynamic_Variable_TagOpen, "fq.var.file:/nothing/a", 1018},
        {fq_variable_dynamic_Variable_TagOpen, "fq.var.sp:/level", 1018},
        {fq_variable_dynamic_Variable_TagOpen, "/level", 1018},
        {fq_variable_dynamic_Variable_TagOpen, "fq.var.file:/a//b", int32_t(0x8BBB005B)},
    };
    for (const auto& c : cases) {
        uint32_t refnum = 0;
        EXPECT_EQ(c.open(nullptr, nullptr, Text(c.address), &refnum, nullptr), c.err) << c.address;
        // A failed opening must leave no number that can be found, and 0 never belongs to an
        // object.
        EXPECT_EQ(bool(gRefnumMap.Find(refnum)), c.err == kNoErr) << c.address;
    }
    // Engines have a map of their own, so their numbers have to be looked up there.
    uint32_t engine = 0;
    EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagOpen(nullptr, nullptr, Text("fq.var.file://localhost"), &engine, nullptr), kNoErr);
    EXPECT_TRUE(gEngineRefnumMap.Find(engine));
}

// Names a class for any address but adds a warning. It leaves the resolved address alone, so the
// scheme in the result has to come from the caller of the pack.
class PackThatWarns final : public VarTypeFeaturePackBase {
public:
    fq::hyx::String name() const override { return "WSQ"; }
    bool installCheck() const override { return true; }
    bool validateAttributes(const Variable&, int32_t&) const override { return true; }
    void resolveURLAndGetLeafClassName(const URL&, const std::string&, std::string&, std::string& leaf, bool&, JQStatus& status) const override
    {
        leaf = wsqVariableContainerClassName;
        status.merge(kAliasUnresolvedErr, false);
    }
};

// The I/O pack is asked first. It gives a warning, as it doesn't know containers of other machines.
TEST_F(TagOpen, FindsASchemeInSpiteOfAWarning)
{
    AddFeaturePack(new PackThatWarns);
    // The address has a host but no scheme, and VariableContainer doesn't imply one, so the packs
    // have to be asked.
    const Text address("//plant/level");
    const LStrHandle text = address;
    Text leaf, resolved;
    int32_t isProxied = 7;
    // The warning mustn't get out as an error, nor keep the answer of the pack from being used.
    EXPECT_EQ(fq_variable_dynamic_TagLeafClassForTag(&text, Text("VariableContainer"), nullptr, leaf.Slot(), resolved.Slot(), &isProxied), kNoErr);
    EXPECT_EQ(leaf.Get(), "WSQVariableContainer");
    EXPECT_EQ(resolved.Get(), "fq.var.wsq://plant/level");
}

TEST_F(TagOpen, KnowsTheClassOfAnAddress)
{
    // The same "/level" becomes a file variable or an I/O variable, depending on the class that is
    // asked for. If the class found isn't of the kind asked for, the call fails and both texts
    // stay empty.
    struct {
        const char *address, *asked, *leaf, *resolved;
        MgErr err;
    } const cases[] = {
        {"fq.var.file:/level", "VariableObject", "FileVariable", "fq.var.file:/level", kNoErr},
        {"/level", "FileVariable", "FileVariable", "fq.var.file:/level", kNoErr},
        {"fq.var.file:/level", "VariableContainer", "", "", kOtherClassErr},
        {"/level", "VariableObject", "IOVariable", "fq.var.io:/level", kNoErr},
        {"", "VariableObject", "", "", int32_t(0x8BBB0063)},
    };
    for (const auto& c : cases) {
        const Text address(c.address);
        Text leaf, resolved;
        const LStrHandle text = address;
        int32_t isProxied = 7;
        EXPECT_EQ(fq_variable_dynamic_TagLeafClassForTag(&text, Text(c.asked), nullptr, leaf.Slot(), resolved.Slot(), &isProxied), c.err) << c.address;
        EXPECT_EQ(leaf.Get(), c.leaf);
        EXPECT_EQ(resolved.Get(), c.resolved);
    }
}

TEST_F(TagOpen, ClassesHaveAPlaceAndAScheme)
{
    // An engine counts as a kind of VariableObject but not the other way round. Names that aren't
    // known are of no kind and cause no error.
    EXPECT_TRUE(ClassNameIsKindOf("IOVariableEngine", "VariableObject"));
    EXPECT_FALSE(ClassNameIsKindOf("VariableObject", "VariableEngine"));
    EXPECT_FALSE(ClassNameIsKindOf("NetworkStream", "VariableObject"));
    EXPECT_FALSE(ClassNameIsKindOf("Unknown", "Other"));
    // Classes tied to one sort of variable have a scheme. VariableContainer is common to several,
    // so its scheme is empty.
    for (const auto& [name, expected] : {std::pair("WSQVariable", "fq.var.wsq:"), {"IOVariableContainer", "fq.var.io:"}, {"VariableContainer", ""}}) {
        Text scheme;
        fq_variable_dynamic_FindSchemeForClass(name, scheme.Slot());
        EXPECT_EQ(scheme.Get(), expected);
    }
}

TEST_F(TagCalls, GiveProperties)
{
    uint32_t refnum;
    const auto variable = Add(&refnum, "fq.var.file://localhost/plant/Level");
    // With the right to write and no other, the two tags asked for below must give different
    // answers.
    variable->allowed = IObject::kWriteAccess;
    for (const auto& [tag, expected] : {std::pair(1, "Level"), {2, ""}, {8, "FileVariable"}, {9, "fq.var.file://localhost/plant/Level"}, {16, "fq.var.file://localhost"}}) {
        Text text;
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(refnum, tag, text.Slot()), kNoErr) << tag;
        EXPECT_EQ(text.Get(), expected);
    }
    uint8_t readable = 7, writable = 7;
    // The second record is made to fail by its first field. The codes start at 7, so a record that
    // wasn't worked on can be recognized.
    TagBatchRecord records[] = {{0, 14, {}, &readable, 7}, {1, 14, {}, &readable, 7}, {0, 15, {}, &writable, 7}};
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagBatch(refnum, 0, 0, 0, 3, records), kArgErr);
    EXPECT_EQ(records[1].code, kArgErr);
    EXPECT_EQ(records[2].code, 7);  // the last record isn't changed
    // With 1 as the third argument the batch goes on after the failed record, so writable is set
    // now. The call still returns the error.
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagBatch(refnum, 0, 1, 0, 3, records), kArgErr);
    EXPECT_EQ(readable, 0);
    EXPECT_EQ(writable, 1);

    // Laid out as the property is written: 64 bits of quality, then the code. The 5 comes from
    // TestVariable::getRawQuality.
    struct {
        uint64_t quality;
        int32_t code;
    } raw{};
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(refnum, 27, &raw), kNoErr);
    EXPECT_EQ(raw.code, 5);
    // The call makes a new variant that belongs to the caller, so it is deleted below.
    JqVariant* type = nullptr;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(refnum, 17, &type), kNoErr);
    EXPECT_TRUE(type && type->GetType() == GetiL());
    delete type;
    // Tags that can't be read are refused with an error. raw merely serves as a destination.
    for (const int32_t tag : {0, 3, 5, 10, 28, -1})
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(refnum, tag, &raw), kArgErr) << tag;
    const Text kind("Variable");
    const LStrHandle name = kind;
    EXPECT_EQ(fq_variable_dynamic_IsKindOf(refnum, &name), 1);
    // A refnum that isn't open is of no kind, which is an answer of 0 and not an error.
    EXPECT_EQ(fq_variable_dynamic_IsKindOf(0, &name), 0);
}

TEST_F(TagCalls, FindDescendants)
{
    const auto url = [&](const char* text) { return createURL(std::string(text), status); };
    SmartPtr<TestFolder> root(new TestFolder(*url("fq.var.file:/p"))), inner(new TestFolder(*url("fq.var.file:/p/y")));
    const auto variable = [&](const char* text) { return SmartPtr<IObject>(new TestVariable(*url(text), fileVariableClassName)); };
    inner->items = {variable("fq.var.file:/p/y/x2")};
    // A second SmartPtr may be made from the bare pointer because the count of references is in
    // the object itself. The tree is now x1 and y in the root, and x2 in y.
    root->items = {variable("fq.var.file:/p/x1"), SmartPtr<IObject>(inner.get())};
    uint32_t refnum = gRefnumMap.Add(SmartPtr<IObject>(root.get()));
    // Returns the addresses found, each followed by a space, in the order of the search.
    const auto find = [&](const char* className) {
        const Text text(className);
        const LStrHandle name = text;
        LStrArrayHandle found = nullptr;
        std::string all;
        EXPECT_EQ(fq_variable_dynamic_FindDescendants(refnum, &found, &name), kNoErr);
        for (int32_t i = 0; found && i < (*found)->count; i++)
            all += StdStringFromLStr((*found)->elements[i]) + " ";
        EXPECT_EQ(LStrArrayResize(&found, 0), kNoErr);
        DSDisposeHandle(found);
        return all;
    };
    // An empty class name finds the variables at all depths but not the folders between them.
    // Asking for containers gives the inner folder, not the one where the search starts.
    EXPECT_EQ(find(""), "fq.var.file://localhost/p/x1 fq.var.file://localhost/p/y/x2 ");
    EXPECT_EQ(find("VariableContainer"), "fq.var.file://localhost/p/y ");
    EXPECT_EQ(find("IOVariable"), "");
    // Add puts the number of a single variable into refnum, so the search now starts at something
    // that has no children.
    const auto leaf = Add(&refnum);
    LStrArrayHandle none = nullptr;
    const LStrHandle any = nullptr;
    EXPECT_EQ(fq_variable_dynamic_FindDescendants(refnum, &none, &any), kArgErr);  // no container
    constexpr int32_t kAllVariables = 13;
    // A list with elements of its own shows whether the failed call touches what the caller passed
    // in. It has to leave the handle as it was.
    ASSERT_EQ(LStrArrayResize(&none, 2), kNoErr);
    const LStrArrayHandle own = none;
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(refnum, kAllVariables, &none), kArgErr);
    EXPECT_EQ(none, own) << "a failed call replaced the caller's list";
    EXPECT_EQ(LStrArrayResize(&none, 0), kNoErr);
}

TEST_F(TagCalls, FindDescendantsWithRightsAndTypes)
{
    const auto url = [&](const char* text) { return createURL(std::string(text), status); };
    const SmartPtr<TestFolder> root(new TestFolder(*url("fq.var.file:/p"))), inner(new TestFolder(*url("fq.var.file:/p/y")));
    const SmartPtr<TestVariable> source(new TestVariable(*url("fq.var.file:/p/x1"), fileVariableClassName)),
        sink(new TestVariable(*url("fq.var.file:/p/y/x2"), fileVariableClassName));
    // Each variable has one right, and not the same one, so the options below can tell the two
    // apart.
    source->allowed = IObject::kReadAccess;
    sink->allowed = IObject::kWriteAccess;
    root->items = {SmartPtr<IObject>(source.get()), SmartPtr<IObject>(inner.get())};
    inner->items = {SmartPtr<IObject>(sink.get())};
    uint32_t refnum = gRefnumMap.Add(SmartPtr<IObject>(root.get()));
    const auto count = [&](int32_t type, const char* pattern, VariableAccessOptions rights, MgErr err = kNoErr) {
        UHandle found = nullptr;
        EXPECT_EQ(SharedVariableDynamicSearchCallback(&refnum, nullptr, dataSpace.typeMap, type, Text(pattern), kRefnum, &rights, &found), err);
        // The result is a handle to an array that starts with its number of elements. No handle
        // counts as no elements.
        const int32_t elements = found ? *reinterpret_cast<int32_t*>(*found) : 0;
        DSDisposeHandle(found);
        return elements;
    };
    EXPECT_EQ(count(0, "", {0, 0}), 2);
    // Each variable has just one of the two rights, so these options fit one of them. The next two
    // pairs fit neither.
    EXPECT_EQ(count(0, "", {1, 2}), 1);
    EXPECT_EQ(count(0, "", {2, 2}), 0);
    EXPECT_EQ(count(0, "", {3, 0}), 0);
    // Seen from the folder "/p", the variables are "/x1" and "/y/x2", so the anchored pattern fits
    // the first alone.
    EXPECT_EQ(count(0, "^/x", {0, 0}), 1) << "the pattern must apply to the address from the folder on";
    // Both variables report an integer as their type, so a search for integers finds both and one
    // for doubles finds none.
    EXPECT_EQ(count(kInteger, "", {0, 0}), 2);
    EXPECT_EQ(count(kDouble, "", {0, 0}), 0);

    const SmallMachines small;  // small enough that the items aren't asked for their rights
    // The same variable 30 times, together with x1, makes 31 finds. The search reports the error
    // but still hands over what it has. When types have to be compared, it gets no further than
    // one.
    inner->items.assign(30, SmartPtr<IObject>(sink.get()));
    EXPECT_EQ(count(0, "", {0, 0}, kBrowseFailedErr), 31);
    EXPECT_EQ(count(0, "", {2, 0}, kBrowseFailedErr), 0);
    EXPECT_EQ(count(kInteger, "", {0, 0}, kBrowseFailedErr), 1);
    // The lambda refers to this variable, so the search now gets a refnum that isn't open. It has
    // to fail with another code and without a list.
    refnum = 0;
    EXPECT_EQ(count(0, "", {0, 0}, 1055), 0);
}

// The folder contains itself, as a peer may claim.
TEST_F(TagCalls, EndASearchInFoldersWithoutEnd)
{
    SmartPtr<TestFolder> folder(new TestFolder(*createURL(std::string("fq.var.file:/p"), status)));
    folder->items = {SmartPtr<IObject>(folder.get())};
    const uint32_t refnum = gRefnumMap.Add(SmartPtr<IObject>(folder.get()));
    LStrArrayHandle found = nullptr;
    const LStrHandle any = nullptr;
    // The search has to notice by itself that it doesn't get to an end, and report that instead of
    // running on or using up the stack.
    EXPECT_EQ(fq_variable_dynamic_FindDescendants(refnum, &found, &any), kBrowseFailedErr);
    DSDisposeHandle(found);
    // The folder holds a reference to itself, so its count would never fall to 0 without this.
    folder->items.clear();
}

// Each folder is in the folder above it twice. So a few folders make an endless search.
TEST_F(TagCalls, EndASearchInTooManyFolders)
{
    const SmallMachines small;
    const auto address = createURL(std::string("fq.var.file:/p"), status);
    SmartPtr<IObject> top(new TestVariable(*address, fileVariableClassName));
    // A hundred levels with two ways each lead to the variable in 2 to the power of 100 ways,
    // though there are just 101 objects. No folder contains itself here, so looking for loops
    // wouldn't end the search.
    for (int level = 0; level < 100; level++) {
        const SmartPtr<TestFolder> folder(new TestFolder(*address));
        folder->items = {top, top};
        top = SmartPtr<IObject>(folder.get());
    }
    uint32_t refnum = gRefnumMap.Add(top);
    LStrArrayHandle found = nullptr;
    // This class fits folders as well as variables, so each step of the search adds to the list
    // and the limit is soon reached.
    const Text any("VariableObject");
    const LStrHandle className = any;
    EXPECT_EQ(fq_variable_dynamic_FindDescendants(refnum, &found, &className), kBrowseFailedErr);
    ASSERT_TRUE(found);
    // The list is filled up to the limit and handed over along with the error, and its last
    // element has to be a complete address.
    EXPECT_THAT((*found)->count, SmallMachines::Most());
    EXPECT_EQ(StdStringFromLStr((*found)->elements[(*found)->count - 1]), "fq.var.file://localhost/p") << "what was found before the error is missing";
    EXPECT_EQ(LStrArrayResize(&found, 0), kNoErr);
}

// -- Addresses

TEST_F(TagCalls, SplitAndJoinAddresses)
{
    Text scheme, host, port, whole;
    LStrArrayHandle path = nullptr;
    // Scheme and host come back in small letters. The path is split before it is decoded, so
    // "a%2Fb" stays one segment and becomes "a/b".
    fq_variable_dynamic_SplitURL("FQ.VAR.WSQ://MyHost/a%2Fb/c", scheme.Slot(), host.Slot(), port.Slot(), &path);
    EXPECT_EQ(scheme.Get() + " " + host.Get() + " " + port.Get(), "fq.var.wsq myhost ");
    ASSERT_TRUE(path && (*path)->count == 2);
    EXPECT_EQ(StdStringFromLStr((*path)->elements[0]), "a/b");
    // An empty address leaves the outputs as they were. The host is still there, and so is the
    // path, which the next call uses.
    fq_variable_dynamic_SplitURL("", scheme.Slot(), host.Slot(), port.Slot(), &path);
    EXPECT_EQ(host.Get(), "myhost");
    // Without a host the port is dropped too. The slash inside the first segment is encoded again,
    // so the address would split into the same two segments.
    fq_variable_dynamic_JoinURL("fq.var.sp", "", "80", &path, whole.Slot());
    EXPECT_EQ(whole.Get(), "fq.var.sp:/a%2Fb/c");
    // Scheme and path may be null. The colon in the host is encoded, so it can't be mistaken for
    // the one before the port.
    fq_variable_dynamic_JoinURL(nullptr, "my host:1", "80", nullptr, whole.Slot());
    EXPECT_EQ(whole.Get(), "//my host%3A1:80");
    EXPECT_EQ(LStrArrayResize(&path, 0), kNoErr);
    DSDisposeHandle(path);

    // A refnum that isn't open gives an empty string rather than null, and the caller has to
    // dispose of it.
    const LStrHandle nobody = fq_variable_dynamic_GetURL(1234, nullptr);
    EXPECT_TRUE(nobody && LHStrLen(nobody) == 0);
    DSDisposeHandle(nobody);
}

// -- What a refnum's type says

TEST_F(TagCalls, CompareWhatTypesSay)
{
    struct Config {
        uint32_t access = 0;  // 0: nothing said
        // -1 means that nothing is said; 0 and 1 say no and yes.
        int reads = -1;
        TDR type = {};
    };
    // Sets only the attributes that are said, because a missing one has to compare differently
    // from one with a default value.
    const auto record = [](const Config& config) {
        auto made = std::make_unique<JqVariant>();
        const uint8_t reads = config.reads;
        EXPECT_EQ(SetConfiguredDataType(config.type, made.get()), kNoErr);
        EXPECT_EQ(config.access ? made->SetAttribute("FQ_VAR_ACCESS", &config.access, GetuL()) : kNoErr, kNoErr);
        EXPECT_EQ(config.reads >= 0 ? made->SetAttribute("FQ_VAR_READTIMESTAMP", &reads, GetBoolTD()) : kNoErr, kNoErr);
        return made;
    };
    // The verdict is 0 if both say the same, 2 if the second covers the first and adds to it, and
    // 1 if it lacks or contradicts something. Rights 1 and 3 give 2, as 3 includes 1, while 1 and
    // 2 give 1. Asking for time stamps only in the second gives 2, only in the first 1.
    struct {
        Config first, second;
        int32_t verdict;
    } const cases[] = {
        {{}, {}, 0},
        {{1}, {3}, 2},
        {{1}, {2}, 1},
        {{0, 1}, {0, 0}, 1},
        {{0, 0}, {0, 1}, 2},
        {{0, -1, GetiL()}, {0, -1, GetfD()}, 1},
        {{}, {0, -1, GetfD()}, 2},
        {{0, -1, GetfD()}, {0, -1, GetfD()}, 0},
    };
    for (const auto& c : cases) {
        JqVariant in, out;
        const auto first = record(c.first), second = record(c.second);
        // The value of an attribute of this type is a pointer to a variant, so variables are
        // needed whose addresses can be passed.
        const JqVariant *one = first.get(), *other = second.get();
        EXPECT_EQ(in.SetAttribute("userData1", &one, GetJqVariantTD()), kNoErr);
        EXPECT_EQ(in.SetAttribute("userData2", &other, GetJqVariantTD()), kNoErr);
        // No verdict has this value, so a result that was never delivered would be noticed.
        int32_t verdict = 77;
        EXPECT_EQ(Variable_GetInfo(0, 0, nullptr, nullptr, 2, &in, &out), kNoErr);
        EXPECT_EQ(out.GetAttribute("result", &verdict, GetiL()), kNoErr);
        // The difference of the pointers is the index of the case, which tells which one failed.
        EXPECT_EQ(verdict, c.verdict) << &c - cases;
    }
    // Without a record nothing is said about rights, and the default request takes their place.
    EXPECT_FALSE(ConfiguredAccess(nullptr).isPresent);
    EXPECT_EQ(ConfiguredAccess(nullptr).access, uint32_t(IObject::kDefaultAccess));
}

}  // namespace
