/*
 * Damages one valid project text in two ways and loads what comes out. First the text is cut at
 * each length short of the whole, and all of these pieces must be refused. Then 300 rounds make
 * random changes, and a text that still loads goes through Xml, Load and Xml again. The seed is
 * fixed, so a failure comes back on the next run.
 */
#include "libraries/project/ProjectTesting.h"
#include <random>

// A damaged file is refused, or it is read, and then saving it and reading it again gives the same document.
TEST_F(ProjectTest, DamagedFilesAreRefusedOrUnderstood)
{
    const std::string sound =
        "<?xml version='1.0'?><Project Type='Project' JQVersion='10008000' Note='a&#10;b'>"
        "<Property Name='s' Type='Str'>a &lt;b&gt; &amp;#xE4; </Property><Property Name='i' Type='Int'>-12</Property>"
        "<Property Name='u' Type='UInt'>12</Property><Property Name='d' Type='Dbl'>1.5e300</Property>"
        "<Property Name='b' Type='Bool'>true</Property><Property Name='n' Type='Bin'>&amp;!#!!!!!!!!</Property>"
        "<Property Name='x' Type='Xml'><a q='&quot;'>t&#13;<![CDATA[<&]]></a></Property>"
        "<Property Name='r' Type='Ref'>/f/u.kq</Property><Property Name='p' Type='Path'>../a/b</Property>"
        "<Property Name='q' Type='PathRel'>../../a/b</Property>"
        "<Item Name='f' Type='Folder' ID='{509ACF29-5F28-4DCE-807B-DA09FBF6FCF8}'><Item Name='u.kq' Type='KQ' URL='../u.kq'/>"
        "<Item Name='u.kq' Type='Document' URL='u/'/></Item><Library Name='l' Type='Library' URL='l.jqlib'><Item Name='' Type=''/></Library></Project>";
    ASSERT_EQ(Load(sound), kYesResult);
    ASSERT_EQ(m_document->SetUrl(u"/c/p/a.jqproj"), kYesResult);
    for (size_t length = 0; length < sound.size(); length++)
        EXPECT_LT(Load(sound.substr(0, length)), 0) << length << " of " << sound.size() << " bytes were accepted as a project";
    std::mt19937 random(20);
    auto below = [&](size_t limit) { return size_t(random() % limit); };
    int read = 0;
    for (int round = 0; round < 300; round++) {
        std::string text = sound;
        for (size_t changes = 1 + below(4); changes > 0; changes--) {
            const size_t at = below(text.size());
            switch (below(5)) {
            case 0: text[at] = char(random()); break;
            case 1: text.erase(at, 1 + below(12)); break;
            case 2: text.insert(at, text.substr(below(text.size()), below(60))); break;
            // The literal has 18 characters, so index 18 picks its terminating zero byte.
            case 3: text[at] = "'\"<>&/;#{}0aZ %\\.-"[below(19)]; break;
            // Cutting happens only as the last change of a round, because it may leave an empty
            // text, and below would then divide by zero.
            default: if (changes == 1 && below(8) == 0) text.resize(at);
            }
        }
        if (Load(text) < 0)
            continue;
        read++;
        const std::string saved = Xml();
        ASSERT_EQ(Load(saved), kYesResult) << text << "\n\n" << saved;
        // The first saved text is the measure, not the damaged one, which may be spelled
        // differently.
        ASSERT_EQ(Xml(), saved) << text;
    }
    // Without this, a loader that refused everything would pass.
    EXPECT_GT(read, 5);
}
