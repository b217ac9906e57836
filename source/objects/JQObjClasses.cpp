#include "objects/JQObjClasses.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include <algorithm>
#include <array>

// The order gives the classes their numbers in messages, so new classes are added at the end.
constexpr JQObjClassRec gJQObjs[gNumJQObjs] = {
    {3, 0, "Generic", 32, {0x06327800, 7}, {0x06327400, 14}},
    {1, 0, "Application", 33, {0x00000000, 246}, {0x000007D0, 399}},
    {2, 0, "KQ", 34, {0x000001F4, 187}, {0x000003E8, 181}},
    {73, 0, "Project", 36, {0x27109401, 39}, {0x27109002, 80}},
    {74, 0, "ProjectItem", 44, {0x35B53C00, 61}, {0x35B53800, 55}},
    {101, 2, "PolymorphicKQ", 119, {0x211C3000, 4}, {0x211C2C00, 1}},
    {79, 2, "FacadeKQ", 94, {}, {}},
    {80, 74, "Library", 45, {0x4D10E800, 37}, {0x4D10E400, 36}},
    {81, 0, "Variable", 60, {0x4F483C00, 152}, {0x4F483800, 1}},
    {82, 0, "TagSet", 57, {}, {0x5D1E4400, 4}},
    {87, 2, "MethodKQ", 107, {0x69A74000, 1}, {0x69A73C00, 1}},
    {103, 80, "TavletLibrary", 140, {0x06F2F000, 7}, {0x06F2EC01, 7}},
    {88, 103, "WigletLibrary", 39, {}, {}},
    {91, 0, "JQTarget", 37, {0x5D37C000, 11}, {0x5D37BC00, 1031}},
    {93, 0, "Provider", 58, {0x46E29C00, 2}, {0x46E29800, 1}},
    {94, 0, "CopyOperation", 53, {0x7F2BE400, 3}, {0x7F2BE000, 8}},
    {95, 74, "TargetItem", 38, {0x6851E800, 9}, {0x6851E400, 4}},
    {96, 0, "ProjectItemType", 56, {0x2707F400, 7}, {0x2707F000, 1}},
    {97, 0, "CopyItem", 52, {0x36D45000, 7}, {}},
    {98, 0, "CopyConflict", 51, {0x38D80000, 11}, {0x38D7FC00, 1}},
    {99, 0, "CopyExpert", 85, {0x42B5B800, 4}, {}},
    {123, 0, "Scene", 434, {}, {}},
    {111, 123, "SceneTexture", 419, {0x022C3800, 11}, {0x022C3400, 13}},
    {104, 123, "SceneNode", 432, {0x23F44800, 1}, {}},
    {106, 104, "SceneLight", 425, {0x276F0800, 14}, {}},
    {128, 123, "SceneDrawable", 430, {}, {}},
    {112, 128, "SceneGeometry", 431, {0x5436BC00, 3}, {}},
    {118, 112, "SceneMesh", 427, {0x62A43000, 12}, {0x62A42C00, 3}},
    {116, 112, "SceneHeightField", 423, {0x74541000, 6}, {}},
    {115, 112, "SceneCylinder", 422, {0x7F5A8C00, 4}, {}},
    {117, 112, "SceneSphere", 426, {0x05E5D400, 3}, {}},
    {114, 112, "SceneCone", 421, {0x0D8DCC00, 4}, {}},
    {113, 112, "SceneBox", 420, {0x1530B000, 5}, {}},
    {105, 104, "SceneObject", 417, {0x2D877800, 54}, {0x2D877400, 52}},
    {110, 104, "SceneClipPlane", 424, {0x1BF41000, 2}, {}},
    {84, 123, "SceneWindow", 428, {0x0C55E800, 15}, {0x0C55E400, 9}},
    {120, 74, "PropertyFolder", 121, {}, {0x630D7C00, 1}},
    {119, 120, "XPropertyFolder", 61, {0x5144AC00, 4}, {}},
    {125, 74, "LibraryData", 55, {0x00B51C00, 1}, {}},
    {129, 128, "SceneText", 429, {0x00C07000, 12}, {0x00C06C00, 1}},
    {62, 2, "SubsystemKQ", 143, {0x06A53400, 2}, {}},
    {133, 0, "ProjectFilesViewItem", 388, {0x3F471000, 8}, {}},
    {134, 74, "JQClassPropDefFolder", 149, {0x435C0002, 5}, {}},
    {36, 3, "GObject", 54, {0x0632A800, 20}, {0x0632A400, 8}},
    {37, 3, "Plot", 72, {0x0632B400, 17}, {}},
    {38, 3, "Cursor", 69, {0x0632C000, 23}, {}},
    {4, 36, "Decoration", 89, {0x0632CC00, 7}, {}},
    {5, 4, "Text", 67, {0x0632D800, 25}, {0x0632D400, 1}},
    {39, 5, "NumericText", 71, {0x0632E400, 4}, {}},
    {40, 36, "Scale", 125, {0x0632F000, 24}, {}},
    {41, 40, "ColorScale", 68, {0x0632FC00, 5}, {}},
    {42, 40, "GraphScale", 70, {0x06330800, 12}, {}},
    {43, 40, "ColorGraphScale", 75, {0x06331400, 12}, {}},
    {6, 36, "Control", 50, {0x06332000, 62}, {0x06331C00, 24}},
    {7, 6, "ColorBox", 82, {0x06332C00, 7}, {}},
    {8, 6, "Boolean", 79, {0x06333801, 12}, {}},
    {9, 6, "RefNum", 123, {0x06334400, 1}, {}},
    {44, 9, "TypedRefNum", 134, {0x06335000, 1}, {}},
    {10, 6, "JQVariant", 137, {}, {}},
    {11, 6, "Path", 144, {0x06336800, 23}, {}},
    {12, 6, "ListBox", 104, {0x06337401, 53}, {0x06337000, 8}},
    {13, 6, "Table", 133, {0x06338000, 50}, {0x06337C00, 6}},
    {14, 6, "Array", 78, {0x06338C01, 12}, {0x06338800, 2}},
    {15, 6, "Picture", 116, {0x06339800, 14}, {0x06339400, 1}},
    {16, 6, "ActiveXContainer", 114, {0x0633A400, 4}, {0x0633A000, 3}},
    {17, 6, "Numeric", 111, {0x0633B000, 33}, {}},
    {18, 17, "Digital", 91, {0x0633BC01, 9}, {}},
    {19, 17, "NamedNumeric", 110, {0x0633C800, 21}, {}},
    {35, 19, "Enum", 93, {}, {}},
    {34, 19, "Ring", 124, {0x0633E000, 7}, {}},
    {20, 17, "ColorRamp", 83, {0x0633EC01, 7}, {}},
    {33, 17, "NumericWithScale", 112, {0x0633F800, 17}, {0x0633F400, 2}},
    {21, 33, "Slide", 127, {0x06340401, 3}, {}},
    {32, 33, "Knob", 103, {0x06341000, 3}, {}},
    {22, 6, "GraphChart", 98, {0x06341C00, 27}, {0x06341800, 3}},
    {23, 22, "WaveformChart", 138, {0x06342801, 22}, {0x06342800, 8}},
    {24, 22, "WaveformGraph", 139, {0x06343401, 31}, {0x06343000, 9}},
    {25, 22, "IntensityChart", 101, {0x06344002, 6}, {0x06343C00, 2}},
    {26, 22, "IntensityGraph", 102, {0x06344C01, 15}, {0x06344800, 2}},
    {27, 6, "String", 129, {0x06345800, 22}, {0x06345400, 3}},
    {28, 6, "IOName", 99, {0x06346400, 31}, {}},
    {29, 27, "ComboBox", 84, {0x06347000, 8}, {}},
    {30, 6, "Cluster", 81, {0x06347C01, 10}, {0x06347800, 1}},
    {31, 36, "Panel", 47, {0x06348800, 10}, {0x06348400, 19}},
    {46, 6, "MulticolumnListbox", 105, {0x18D99000, 61}, {0x18D99400, 9}},
    {47, 6, "WaveformData", 106, {0x7D3D4400, 1}, {}},
    {48, 28, "HYXTag", 88, {0xB55EAC00, 4}, {}},
    {49, 28, "DAQChannelName", 87, {0xD76C3000, 5}, {}},
    {50, 28, "VISAResourceName", 136, {0xE354B000, 5}, {0x6354B000, 1}},
    {51, 28, "IVILogicalName", 100, {0xE67CB800, 4}, {0x667CB800, 1}},
    {52, 40, "SlideScale", 74, {0x0F159C00, 1}, {}},
    {53, 6, "PageSelector", 132, {0x03E91000, 2}, {0x03E90C00, 3}},
    {54, 3, "Page", 115, {0x18044C00, 13}, {0x18044800, 3}},
    {55, 53, "TabControl", 131, {0x24DEB400, 19}, {0x24DEB000, 1}},
    {56, 3, "ConnectorPane", 48, {0x239A8400, 6}, {0x239A8000, 8}},
    {57, 28, "SampraName", 86, {0x02F3FC00, 28}, {}},
    {59, 9, "JQObjectRefNum", 113, {}, {0x5E48E400, 1}},
    {58, 59, "KQRefNum", 135, {0x699BE400, 1}, {0x699BE000, 4}},
    {60, 6, "AbsTime", 77, {0x02C7A800, 11}, {}},
    {61, 6, "DigitalTable", 92, {0x7494C000, 40}, {0x7494BC00, 5}},
    {66, 6, "TreeControl", 59, {0x756A3C00, 78}, {0x756A3800, 24}},
    {67, 28, "GenClassTagRef", 97, {}, {}},
    {68, 9, "GenClassRef", 95, {0x590A2800, 1}, {}},
    {65, 6, "SubPanel", 130, {0x72584000, 15}, {0x72583C00, 4}},
    {69, 41, "RotaryColorScale", 73, {0x7F6EBC00, 3}, {}},
    {70, 6, "PlugInControl", 118, {}, {}},
    {71, 6, "PlugInDDODummyContainer", 117, {0x47814000, 1}, {0x47813C00, 1}},
    {122, 28, "GenClassTagFlatRef", 96, {}, {}},
    {72, 30, "RadioButtonsControl", 122, {0x57EC2C00, 2}, {}},
    {75, 36, "Pane", 76, {0x18166800, 12}, {0x64AFA400, 12}},
    {77, 74, "BuildSpecification", 120, {}, {}},
    {78, 6, "Pixmap", 142, {}, {}},
    {83, 24, "XYGraph", 141, {0x2DB0B000, 4}, {}},
    {76, 36, "Splitter", 128, {0x7A90C800, 8}, {}},
    {85, 80, "JQClassLibrary", 147, {0x097D7002, 19}, {0x097D6C01, 16}},
    {89, 103, "HexletLibrary", 40, {0x15E48000, 2}, {}},
    {90, 6, "Scrollbar", 126, {0x66F4C000, 8}, {}},
    {92, 22, "MixedSignalGraph", 109, {0x393E8C00, 19}, {0x393E8800, 8}},
    {100, 6, "SceneGraphDisplay", 433, {0x50F27400, 13}, {0x50F27000, 11}},
    {102, 6, "QuormexClassControl", 80, {}, {0x250F9800, 1}},
    {121, 24, "DigitalGraph", 90, {0x1EE9D000, 13}, {}},
    {126, 80, "StatechartLibrary", 145, {0x18A16800, 2}, {0x18A16402, 2}},
    {127, 6, "MixedCheckbox", 108, {0x33AFA000, 7}, {}},
    {130, 6, "MultiSegmentPipe", 146, {0x311C4C00, 6}, {}},
    {131, 3, "Bus", 28, {0x0632B411, 17}, {}},
    {132, 6, "StubDDO", 391, {}, {}},
};

// Sorted by class id. Classes that a panel can show in different ways occur more than once.
static constexpr JQObjInfoRec gJQObjInfo[] = {
    {1, -1, 47, 0, 100}, {2, -1, 48, 0, 101}, {3, -1, 54, 1, 11000}, {4, 9, 55, 1, 11001}, {5, 10, 56, 1, 11002},
    {5, 149, 56, 1, 11002}, {5, 13, 56, 1, 11002}, {6, 77, 57, 1, 11015}, {6, 97, 57, 1, 11015}, {6, 100, 57, 1, 11015},
    {7, 86, 58, 1, 3008}, {8, 79, 59, 1, 3111}, {9, 85, 60, 1, 3402}, {10, 194, 61, 1, 3310}, {11, 91, 62, 1, 3203},
    {12, 230, 63, 1, 21792}, {13, 225, 64, 1, 21790}, {14, 82, 65, 1, 3300}, {15, 95, 66, 1, 3508}, {16, 175, 67, 1, 2072},
    {17, 80, 68, 1, 11003}, {18, 80, 69, 1, 3000}, {19, 87, 70, 1, 3014}, {20, 101, 71, 1, 3022}, {21, 88, 72, 1, 3007},
    {22, 94, 73, 1, 11004}, {23, 94, 74, 1, 3501}, {24, 94, 75, 1, 3504}, {25, 94, 76, 1, 3509}, {26, 94, 77, 1, 3510},
    {27, 81, 78, 1, 3200}, {28, 148, 79, 1, 3302}, {29, 181, 80, 1, 3304}, {30, 83, 81, 1, 3400}, {31, 76, 82, 1, 11005},
    {32, 89, 121, 1, 3005}, {33, 88, 122, 1, 11034}, {34, 87, 127, 1, 3014}, {35, 87, 128, 1, 3023}, {36, -1, 135, 1, 11035},
    {37, -1, 136, 1, 11036}, {38, -1, 137, 1, 11037}, {39, -1, 139, 1, 11039}, {40, -1, 140, 1, 11040}, {41, -1, 141, 1, 11041},
    {42, -1, 142, 1, 11042}, {43, -1, 143, 1, 11043}, {44, 85, 144, 1, 11044}, {46, 230, 165, 1, 21791},
    {47, 184, 166, 1, 3314}, {48, 148, 168, 1, 3302}, {49, 148, 169, 1, 3320}, {50, 85, 170, 1, 3409}, {51, 85, 171, 1, 3414},
    {52, -1, 173, 0, 21007}, {53, 195, 176, 1, 3331}, {54, 199, 177, 0, 3331}, {55, 195, 178, 1, 3331},
    {56, 127, 179, 0, 11068}, {57, 85, 198, 1, 21770}, {58, 85, 199, 1, 3422}, {59, 85, 200, 1, 3438}, {60, 223, 202, 1, 5555},
    {61, 226, 205, 1, 21216}, {62, -1, 268, 0, 101}, {65, 207, 211, 0, 21810}, {66, 231, 212, 1, 21793},
    {67, 85, 213, 1, 21745}, {68, 85, 214, 1, 3428}, {69, -1, 217, 0, 21007}, {70, 238, 222, 1, 21810},
    {71, 238, 222, 1, 21810}, {72, 239, 251, 1, 22001}, {73, -1, 270, 0, 30302}, {74, -1, 271, 0, 30304},
    {75, 284, 265, 1, 22000}, {76, 285, 266, 1, 22000}, {77, -1, 272, 0, 30305}, {78, 96, 285, 1, 3507}, {79, -1, 269, 0, 102},
    {80, -1, 273, 0, 30303}, {81, -1, 274, 0, 100}, {82, -1, 275, 0, 100}, {83, 94, 75, 1, 3500}, {84, -1, 334, 0, 30306},
    {85, -1, 336, 0, 23963}, {87, -1, 276, 0, 103}, {88, -1, 280, 0, 114}, {89, -1, 281, 0, 115}, {90, 297, 286, 1, 21111},
    {91, -1, 289, 0, 100}, {92, 94, 288, 1, 21721}, {93, -1, 290, 0, 100}, {94, -1, 291, 0, 100}, {95, -1, 292, 0, 100},
    {96, -1, 293, 0, 100}, {97, -1, 294, 0, 100}, {98, -1, 295, 0, 100}, {99, -1, 296, 0, 100}, {100, 305, 302, 1, 23776},
    {101, -1, 301, 0, 116}, {102, 268, 312, 1, 23800}, {103, -1, 314, 0, 115}, {104, -1, 335, 0, 30306},
    {105, -1, 323, 0, 30306}, {106, -1, 324, 0, 30306}, {110, -1, 325, 0, 30306}, {111, -1, 326, 0, 30306},
    {112, -1, 327, 0, 30306}, {113, -1, 328, 0, 30306}, {114, -1, 329, 0, 30306}, {115, -1, 330, 0, 30306},
    {116, -1, 331, 0, 30306}, {117, -1, 332, 0, 30306}, {118, -1, 333, 0, 30306}, {118, -1, 333, 0, 30306},
    {119, -1, 318, 0, 23961}, {120, -1, 319, 0, 23962}, {121, 94, 75, 1, 3511}, {122, 85, 246, 1, 21747},
    {123, -1, 434, 0, 30306}, {124, 82, 378, 0, 23777}, {125, -1, 55, 0, 23964}, {126, -1, 145, 0, 23965},
    {127, 332, 352, 1, 21333}, {128, -1, 353, 0, 30306}, {129, -1, 354, 0, 30306}, {130, 317, 348, 0, 23780},
    {131, -1, 349, 1, 11036}, {132, 241, 371, 1, 23966}, {133, -1, 372, 0, 30304}, {134, -1, 383, 0, 30308},
};
static_assert(std::ranges::is_sorted(gJQObjInfo, {}, &JQObjInfoRec::classId));

// From ids to places

static constexpr int32_t kClassIds = 290;
static constexpr int32_t kFirstDiagramClass = 16384;  // these ids follow the others in the map

// Returns the id's place in the map, or a number beyond the map if the id is invalid.
static constexpr uint32_t PlaceOfId(int32_t classId) { return classId < kFirstDiagramClass ? classId : classId - (kFirstDiagramClass - 136); }

static constexpr auto kIndexes = [] {
    std::array<int8_t, kClassIds> indexes;
    indexes.fill(-1);
    for (int32_t i = 0; i < gNumJQObjs; i++)
        indexes[PlaceOfId(gJQObjs[i].classId)] = int8_t(i);
    return indexes;
}();

static constexpr int32_t IndexOf(int32_t classId)
{
    const uint32_t place = PlaceOfId(classId);
    return place < kClassIds ? kIndexes[place] : -1;
}

int32_t GetObjInfoTableIdx(int32_t classId) { return IndexOf(classId); }

static constexpr auto kParents = [] {
    std::array<int8_t, gNumJQObjs> parents{};
    for (int32_t i = 0; i < gNumJQObjs; i++)
        parents[i] = int8_t(IndexOf(gJQObjs[i].parentId));
    return parents;
}();

// Returns the class or its nearest ancestor that passes the test, or -1.
template <class Test> static constexpr int32_t FindUpwards(int32_t classId, Test test)
{
    int32_t i = IndexOf(classId);
    while (i >= 0 && !test(gJQObjs[i]))
        i = kParents[i];
    return i;
}

bool JQObjClassInherits(int32_t classId, int32_t baseId)
{
    return classId == baseId || FindUpwards(classId, [=](const JQObjClassRec& rec) { return rec.classId == baseId; }) >= 0;
}

static const JQObjClassRec* RecordAt(int32_t index) { return index < 0 ? nullptr : &gJQObjs[index]; }

const JQObjClassRec* FindPropertyOwner(int32_t classId, uint32_t property)
{
    return RecordAt(FindUpwards(classId, [=](const JQObjClassRec& rec) { return rec.properties.Has(property); }));
}

const JQObjClassRec* FindMethodOwner(int32_t classId, uint32_t method)
{
    return RecordAt(FindUpwards(classId, [=](const JQObjClassRec& rec) { return rec.methods.Has(method); }));
}

const TDR& GetClassTD(int32_t classId)
{
    const int32_t index = IndexOf(classId);
    return index < 0 ? GNullTD() : GetOldTDTableEntryHack(gJQObjs[index].typeNumber);
}

template <class Ids> static constexpr bool Contains(const Ids& ids, int32_t classId)
{
    return std::ranges::find(ids, classId) != std::ranges::end(ids);
}

// Each of these classes shares one type of refnum with all its descendants.
static constexpr int16_t kWithoutSubTypes[] = {1,  80, 81,  82,  93,  94,  95,  96,  97,  98,  99,  84, 104,
                                               105, 106, 110, 112, 111, 113, 114, 115, 116, 117, 118, 85};

// Computed in advance, because every type comparison needs it.
static constexpr auto kHasSubType = [] {
    std::array<bool, gNumJQObjs> has{};
    for (int32_t i = 0; i < gNumJQObjs; i++)
        has[i] = FindUpwards(gJQObjs[i].classId, [](const JQObjClassRec& rec) { return Contains(kWithoutSubTypes, rec.classId); }) < 0;
    return has;
}();

bool JQClassHasSubType(int32_t classId)
{
    const int32_t index = IndexOf(classId);
    return index < 0 || kHasSubType[index];
}

const JQObjInfoRec* GetJQObjInfo(int16_t classId)
{
    const auto found = std::ranges::lower_bound(gJQObjInfo, classId, {}, &JQObjInfoRec::classId);
    return found != std::end(gJQObjInfo) && found->classId == classId ? found : nullptr;
}

bool IsControlClass(int16_t classId)
{
    const JQObjInfoRec* info = GetJQObjInfo(classId);
    return info && info->isControl & 1;
}

// -- Classes that aren't offered

static constexpr int32_t kPlugInControl = 70, kPlugInContainer = 71;

static bool InheritsFromAny(int32_t classId, std::initializer_list<int32_t> bases)
{
    return std::ranges::any_of(bases, [=](int32_t base) { return JQObjClassInherits(classId, base); });
}

bool IsRefusedClass(int32_t classId)
{
    constexpr int16_t kOfDevelopment[] = {82, 91, 93, 94, 96, 97, 98, 99, 133};
    constexpr int32_t kConnectorPane = 56, kSceneGraphDisplay = 100;
    const bool isScripted = classId >= kFirstDiagramClass || classId == kConnectorPane;
    return (isScripted && !GetScriptingAvailability()) || classId == kPlugInControl || classId == kSceneGraphDisplay ||
           InheritsFromAny(classId, {104, 112, 84, 111}) || (!gOMPrivateObjectManager && Contains(kOfDevelopment, classId));
}

bool IsClassHobbled(const TDROMId& id)
{
    const TDRJQObjDAZu object(id);
    if (!object)
        return false;
    const int32_t classId = object.GetClassID();
    return IsRefusedClass(classId) ||
           (classId == kPlugInContainer &&
            (gPluginDDOHack || StdStringEqualNoCase(object.GetQualifiedName().GetLastPart(), "PlugInDDODummyContainer")));
}

// For the types

static constinit struct : IJQObjectManagerForTDCore {
    bool JQClassHasSubType(int32_t classId) override { return ::JQClassHasSubType(classId); }
    bool JQClassInheritsFrom(int32_t classId, int32_t baseId) override { return JQObjClassInherits(classId, baseId); }
    const void* GetJQObjInfo(int16_t classId) override { return ::GetJQObjInfo(classId); }
    bool IsControlClass(int32_t classId) override { return ::IsControlClass(int16_t(classId)); }
} gJQClassesForTypes;

IJQObjectManagerForTDCore* GetJQObjectManagerForTDCore() { return &gJQClassesForTypes; }
