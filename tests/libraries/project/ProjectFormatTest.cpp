// What documents write and read, and that both agree.
#include "libraries/project/ProjectTesting.h"

// Adds shortcuts for property bags and for the root property "p" to the loading and writing of
// ProjectTest. The tests go both ways: they build items and compare the text from Xml, or load a
// text and look at the items.
class ProjectFormatTest : public ProjectTest {
protected:
    InterfacePtr<IjqProjectPropertyBag3> Bag(const ItemPtr& item)
    {
        return InterfacePtr<IjqProjectPropertyBag3>::Ask(item.Get(), IID_IjqProjectPropertyBag3);
    }
    // Returns the text of the root's property "p".
    std::string Value()
    {
        // A failed load may leave no root, and that reads as "none" just like an absent property.
        const CProjectDataProperty* property = Data().Root() ? Data().Root()->FindProperty(u"p") : nullptr;
        return property ? Narrow(property->Text().c_str()) : "none";
    }
};

TEST_F(ProjectFormatTest, AnEmptyDocument)
{
    // The current version writes a byte order mark and names its encoding. For 0x08500000 both are
    // left out, and the version appears in hexadecimal without its leading zero.
    EXPECT_EQ(Xml(), "\xEF\xBB\xBF<?xml version='1.0' encoding='UTF-8'?>\n<Project Type=\"Project\" JQVersion=\"10008000\"/>\n");
    Data().Root()->SetDocumentVersion(0x08500000);
    EXPECT_EQ(Xml(0x08500000), "<?xml version='1.0'?>\n<Project Type=\"Project\" JQVersion=\"8500000\"/>\n");
}

TEST_F(ProjectFormatTest, EveryKindOfProperty)
{
    auto bag = Bag(Root());
    const uint8_t bytes[] = {0, 1, 2};
    const PathRef path("/c/a.kq", PathRef::kStringUnix);
    bag->SetStringProperty(u"1", u"a<b & \"c\"\r", 1);
    bag->SetIntegerProperty(u"2", -7, 1);
    // Three bytes become four characters of six bits each, counted from '!'. Here 0, 1, 2 give the
    // groups 0, 0, 4, 2 and so "!!%#".
    bag->SetBinaryProperty(u"3", 3, bytes, 1);
    bag->SetRefProperty(u"4", u"/gone", 1);
    bag->SetDoubleProperty(u"5", 0.1, 1);
    bag->SetUnsignedIntegerProperty(u"6", 4000000000, 1);
    bag->SetBooleanProperty(u"7", 5, 1);
    bag->SetXmlProperty(u"8", u"<x/>", 1);
    bag->SetPathProperty(u"9", &path, 1);
    // The last argument tells whether a property is saved. This one is not, and neither is the
    // next, which has no type, so both are missing from the expected lines.
    bag->SetIntegerProperty(u"kept out", 1, 0);
    Data().Root()->FindOrCreateProperty(u"without a type", true);
    const char* const lines = "\t<Property Name=\"1\" Type=\"Str\">a&lt;b &amp; \"c\"&#13;</Property>\n"
                              "\t<Property Name=\"2\" Type=\"Int\">-7</Property>\n"
                              "\t<Property Name=\"3\" Type=\"Bin\">!!%#</Property>\n"
                              "\t<Property Name=\"4\" Type=\"Ref\">/gone</Property>\n"
                              "\t<Property Name=\"5\" Type=\"Dbl\">0.1</Property>\n"
                              "\t<Property Name=\"6\" Type=\"UInt\">4000000000</Property>\n"
                              "\t<Property Name=\"7\" Type=\"Bool\">true</Property>\n"
                              "\t<Property Name=\"8\" Type=\"Xml\"><x/></Property>\n"
                              "\t<Property Name=\"9\" Type=\"Path\">/c/a.kq</Property>\n</Project>\n";
    const std::string xml = Xml();
    // Starts at the first tab, which skips the declaration and the root's tag.
    EXPECT_EQ(xml.substr(xml.find('\t')), lines);
    ASSERT_EQ(Load(xml), kYesResult);
    // Markup that was loaded is put together again from its parts, so an empty element comes back
    // with a separate end tag. The rest stays the same.
    EXPECT_EQ(Xml().substr(xml.find('\t')), std::string(lines).replace(std::string(lines).find("<x/>"), 4, "<x></x>"));
}

TEST_F(ProjectFormatTest, TextComesBackAsItWas)
{
    // An XML reader turns bare tabs and line ends in attributes into blanks and a bare carriage
    // return in text into a newline, so these must be written as character references. The last
    // character takes two UTF-16 units.
    const WideText text = u"\t\r\n \"'<&>]]> \u00e4\u4e2d\U0001F600 end ";
    ItemPtr item = Add(Root(), text.c_str());
    Of(item)->SetAttribute(u"Note", text.c_str());
    Bag(item)->SetStringProperty(u"\r\n\t\"", text.c_str(), 1);
    ASSERT_EQ(Load(Xml()), kYesResult);
    CProjectDataItem& read = *Data().Root()->Children()[0];
    WideText note;
    read.GetAttribute(u"Note", &note);
    EXPECT_TRUE(read.Label() == text);
    EXPECT_TRUE(note == text);
    ASSERT_TRUE(read.FindProperty(u"\r\n\t\""));
    EXPECT_TRUE(read.FindProperty(u"\r\n\t\"")->Text() == text);
}

TEST_F(ProjectFormatTest, WhatXmlCannotHoldLeavesTheFileReadable)
{
    // U+0001 and half a surrogate pair are not allowed in XML. Each is written as U+FFFD, so the
    // label changes but the file can be read.
    ItemPtr item = Add(Root(), u"a\u0001b\xD800");
    Of(item)->SetAttribute(u"no name", u"x");
    // None of these is well-formed content. Each also serves as the name of its property, which
    // gives six different properties to count after reading.
    for (const char16_t* text : {u"<a>", u"</Property>", u"&none;", u"</x><x>", u"]]>", u"<!DOCTYPE a>"})
        Bag(item)->SetXmlProperty(text, text, 1);
    ASSERT_EQ(Load(Xml()), kYesResult);
    EXPECT_TRUE(Data().Root()->Children()[0]->Label() == u"a\uFFFDb\uFFFD");
    EXPECT_EQ(Data().Root()->Children()[0]->GetProperties().size(), 6u);
}

TEST_F(ProjectFormatTest, AnItemWithoutLabelAndTypeComesBack)
{
    // Loading refuses an Item that lacks Name or Type, so both have to be written even when they
    // are empty.
    Add(Root(), u"", u"");
    ASSERT_EQ(Load(Xml()), kYesResult);
    EXPECT_EQ(Data().Root()->Children().size(), 1u);
}

TEST_F(ProjectFormatTest, WhatIsWrittenOfTheTree)
{
    // A folder's items are written with it. A library's are left out in the current version but
    // written for 0x08500000. An item that isn't saved takes everything below it along.
    ItemPtr folder = Add(Root(), u"f", u"Folder"), library = Add(Root(), u"l", u"Library"), hidden = Add(Root(), u"h");
    Add(folder, u"in folder");
    Add(library, u"in library");
    hidden->SetPersistingItem(0);
    Add(hidden, u"below");
    const auto has = [](const std::string& xml, const char* label) { return xml.find(label) != std::string::npos; };
    EXPECT_TRUE(has(Xml(), "in folder"));
    EXPECT_FALSE(has(Xml(), "in library") || has(Xml(), "below"));
    EXPECT_TRUE(has(Xml(0x08500000), "in library"));
    folder->SetPersistingChildren(0);
    EXPECT_FALSE(has(Xml(), "in folder"));
}

TEST_F(ProjectFormatTest, ReferencesAreWrittenAsLabelPaths)
{
    ItemPtr target = Add(Root(), u"target");
    WideText id;
    Of(target)->GetAttribute(u"ID", &id);
    auto bag = Bag(Root());
    bag->SetRefProperty(u"p", id.c_str(), 1);
    // Writes the document anew on each call, so it sees the deletion below.
    const auto has = [&](const char* text) { return Xml().find(text) != std::string::npos; };
    EXPECT_TRUE(has("Type=\"Ref\">/target</Property>"));
    target->Delete();
    EXPECT_TRUE(has("Type=\"Ref\"></Property>"));
    // A brace announces an ID. Text that begins with one but names no item is written as empty,
    // like the reference to the deleted item.
    bag->SetRefProperty(u"p", u"{none", 1);
    EXPECT_TRUE(has("Type=\"Ref\"></Property>"));
}

TEST_F(ProjectFormatTest, ReferencesFindEarlierItems)
{
    // References are resolved while reading. "/a" is already there and becomes its ID, "/c" comes
    // later and stays a path, and "other" has no leading slash and becomes empty.
    ASSERT_EQ(Load("<Project><Item Name='a' Type='KQ'/><Item Name='b' Type='KQ'><Property Name='r' Type='Ref'>/a</Property>"
                   "<Property Name='s' Type='Ref'>/c</Property><Property Name='t' Type='Ref'>other</Property></Item><Item Name='c' Type='KQ'/></Project>"),
              kYesResult);
    CProjectDataItem& b = *Data().Root()->Children()[1];
    EXPECT_TRUE(b.FindProperty(u"r")->Text() == GUIDText(Data().Root()->Children()[0]->ID()));
    EXPECT_TRUE(b.FindProperty(u"s")->Text() == u"/c");
    EXPECT_TRUE(b.FindProperty(u"t")->Text().empty());
}

TEST_F(ProjectFormatTest, XmlPropertiesKeepTheirMarkup)
{
    const auto load = [this](const std::string& content) {
        // The second property shows that reading goes on normally after the captured markup ends.
        return Load("<Project><Property Name='p' Type='Xml'>" + content + "</Property><Property Name='q' Type='Int'>3</Property></Project>");
    };
    // Character data sections become escaped text, comments and processing instructions vanish,
    // and elements named like the project's own are plain markup here.
    const struct { const char* content; const char* captured; } cases[] = {
        {"<a b='x&amp;y'>1&lt;2</a>", "<a b=\"x&amp;y\">1&lt;2</a>"},
        {"<a b='&quot;&#10;'/>", "<a b=\"&quot;&#10;\"></a>"},
        {"<![CDATA[a<b&&c]]>", "a&lt;b&amp;&amp;c"},
        {"x<!-- c --><?p i?>y", "xy"},
        {"<Property><Item/></Property> z", "<Property><Item></Item></Property> z"},
        {"a > b", "a > b"},
    };
    // The captured form is loaded as well and must come out unchanged, so saving again and again
    // alters nothing.
    for (const auto& c : cases)
        for (const char* text : {c.content, c.captured}) {
            ASSERT_EQ(load(text), kYesResult) << text;
            EXPECT_EQ(Value(), c.captured);
            EXPECT_EQ(Data().Root()->FindProperty(u"q")->Number(), 3u);
        }
}

static std::string Nested(int levels)
{
    std::string open, close;
    for (int i = 0; i < levels; ++i)
        open += "<Folder>", close += "</Folder>";
    return open + close;
}

TEST_F(ProjectFormatTest, BadTextsAreRefused)
{
    // The limit is 200 nested elements. Nested(201) exceeds it, and so does Nested(199) inside a
    // property, since Project and Property add two levels.
    for (const std::string& text : std::initializer_list<std::string>{
             "", "<Project>", "<Project></Item>", "<Property Name='a' Type='Int'/>", "<Project><Item Name='a'/></Project>",
             "<Project><Item Type='KQ'/></Project>", "<Project><Property Name='a'/></Project>", "<Project><Property Type='Int'/></Project>",
             "<Project><Property Name='a' Type='Str'><x/></Property></Project>",
             "<Project><Property Name='a' Type='Int'>99999999999</Property></Project>",
             "<Project ID='{0C750917-83D7-9871-8909-A04ED6A8099X}'/>", "<!DOCTYPE Project [<!ENTITY e 'x'>]><Project/>", Nested(201),
             "<Project><Property Name='a' Type='Xml'>" + Nested(199) + "</Property></Project>", "<Project Name='\xFF'/>"}) {
        EXPECT_EQ(Load(text), kFailedResult) << text.substr(0, 100);
        // The same document must be usable after each refusal.
        EXPECT_EQ(Load("<Project/>"), kYesResult);
    }
}

TEST_F(ProjectFormatTest, TextOutsideOfPropertiesGoesNowhere)
{
    ASSERT_EQ(Load("<Project>stray<Property Name='p' Type='Str'>a </Property> too</Project>"), kYesResult);
    EXPECT_EQ(Value(), "a ");
    // Exactly at the limit, this still loads.
    EXPECT_EQ(Load(Nested(200)), kYesResult);
}

TEST_F(ProjectFormatTest, KindsByElementName)
{
    // Prefix and case of element names don't matter, and Label is accepted for Name. Folder is not
    // a known element: it is kept as an unknown kind and written as Invalid, while UDClass is
    // written as JQClass.
    ASSERT_EQ(Load("<fqdna:ProjectFile xmlns:fqdna='x'><ITEM Label='a' Type='KQ'/><Folder/><UDClass/><Wiglet/></fqdna:ProjectFile>"), kYesResult);
    std::vector<int32_t> kinds = {Data().Root()->Kind()};
    for (const CProjectDataItem* child : Data().Root()->Children())
        kinds.push_back(child->Kind());
    EXPECT_EQ(kinds, (std::vector<int32_t>{kProjectElement, kItemElement, kUnknownElement, kClassElement, kWigletElement}));
    EXPECT_NE(Xml().find("\t<Invalid/>\n\t<JQClass/>"), std::string::npos);
}

// Wherever the text is damaged or cut off, reading it gives an error or a document.
TEST_F(ProjectFormatTest, SurvivesDamage)
{
    const std::string sound = "<Project JQVersion='10008000'><Item Name='a' Type='KQ' URL='../a'><Property Name='p' Type='Xml'><a b='c'>&lt;</a></Property>"
                              "<Property Name='r' Type='Ref'>/a</Property><Property Name='b' Type='Bin'>!!%#</Property></Item></Project>";
    ASSERT_EQ(Load(sound), kYesResult);
    for (size_t at = 0; at < sound.size(); ++at) {
        EXPECT_EQ(Load(sound.substr(0, at)), kFailedResult) << at;
        // Among these, the byte C3 opens a UTF-8 sequence that the ASCII after it can't complete.
        for (char damage : {'\0', '<', '/', '\xC3', '0'}) {
            std::string damaged = sound;
            damaged[at] = damage;
            // A document that was accepted is written too, so the writer also meets damaged
            // content.
            if (Succeeded(Load(damaged)))
                Xml();
        }
    }
}
