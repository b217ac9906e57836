// The kinds of project items. Each has a GUID, and a type name that is used in files.
#pragma once
#include "core/IUnknown.h"

// Each row holds the name of a constant, the type name in files and the text of the GUID. The list
// is expanded twice: below into the constants, and in ItemTypeNames.cpp into the table that is
// searched by name. A new row therefore needs no other entry, but the static_assert beside that
// table must get the new count. Type names must differ in more than upper and lower case, because
// the search ignores case and would find only one of two such rows. Rows may stand in any order,
// since the table is sorted before use.
#define FQ_PROJECT_ITEM_TYPES(X)                                                                         \
    X(SoftwareRootItemID, u"Source", "0C750917-83D7-9871-8909-A04ED6A8099B")                             \
    X(KQItemID, u"KQ", "D60740D6-F254-4BBC-5675-8858F35B810E")                                           \
    X(IIOLadderItemID, u"IIO Ladder Diagram", "A267B0E3-E62F-4479-A57A-4AD56B0FBDA7")                    \
    X(IIOFunctionBlockItemID, u"IIO Function Block", "509ACF29-5F28-4DCE-807B-DA09FBF6FCF8")             \
    X(DocumentItemID, u"Document", "D60740D6-F255-4BBC-5675-8858F35B820E")                               \
    X(SoftwareFolderItemID, u"Folder", "D60740D6-F254-4BBC-5675-8858F35B820E")                           \
    X(LibraryItemID, u"Library", "ABC740D6-F254-4BBC-5675-8858F35B820E")                                 \
    X(LibraryDataItemID, u"LibraryData", "AE832914-DFCB-471F-930C-C57747746FF2")                         \
    X(ProjectUDClassLibItemID, u"JQClass", "EFD740D6-F254-4BBC-5675-8858F35B820E")                       \
    X(ProjectWigletLibraryItemID, u"Wiglet", "2E4BD3AC-4E04-45C9-B6C5-AD138962C435")                     \
    X(ProjectHexletLibraryItemID, u"Hexlet", "35CAD751-77A8-4D0F-BF61-85A48475F6A5")                     \
    X(ProjectJQStatechartItemID, u"JQStatechart", "FB056C2C-833C-414C-8330-397F164A5211")                \
    X(ProjectJQStatechartKQItemID, u"JQStatechartKQItem", "FB056C2D-833C-414C-8330-397F164A5211")        \
    X(gPropertyDefItemID, u"Property Definition", "81C68620-8BE3-4643-B04A-4E83AA6363D2")                \
    X(gPrivateDataCtlItemID, u"Class Private Data", "64A9BF48-4C55-45DB-8F18-9C796DA0C113")              \
    X(ProjectNonFileItemID, u"Dependency Item", "1518C76C-919A-413E-99C9-B376A523BC76")                  \
    X(ProjectGIAbilityKQItemID, u"Ability KQ", "DAABD3DA-4F44-4C3D-8BA3-E5D035A4F27A")                   \
    X(ProjectPropertyKQItemID, u"Property KQ", "DAABD3DB-4F44-4C3D-8BA3-E5D035A4F27A")                   \
    X(ProjectXIMethodKQItemID, u"Method KQ", "DAABD3DC-4F44-4C3D-8BA3-E5D035A4F27A")                     \
    X(ProjectPropertyFolderItemID, u"Property Folder", "93C4A07A-46E9-442F-AF0F-D6C6039546D1")           \
    X(BuildEXEItemID, u"EXE", "9A75366A-79D3-4BFD-9532-E3070185C1E8")                                    \
    X(BuildDLLItemID, u"DLL", "20A41099-3F2C-42C3-9544-7ABCC1E6CB0D")                                    \
    X(BuildAssemblyItemID, u".NET Interop Assembly", "0E6E9692-2CDC-4645-B4F6-93F9260BF6FA")             \
    X(BuildSourceDistributionItemID, u"Source Distribution", "15DA4F9E-0591-4AB1-A339-C3B4D54902D8")     \
    X(BuildWebServiceItemID, u"RESTful WS", "EEA43651-876F-423E-A4A2-E7685CF2A672")                      \
    X(BuildPackedLibraryItemID, u"Packed Library", "E4492117-CED3-4F31-9F8D-E2118AE04F12")               \
    X(BuildInstallerItemID, u"Installer", "B912C944-F9D3-49E7-B0A6-073ED50A150B")                        \
    X(BuildZipItemID, u"Zip File", "51F0E16F-7FA4-4E9F-AE30-C81D9D0444B0")                               \
    X(FriendsListItemID, u"Friends List", "8BBF5BEC-12D5-4814-B3D9-15AC438E80A3")                        \
    X(FriendedLibraryItemID, u"Friended Library", "0F62A013-82BD-4108-98CB-078E3F74A26B")                \
    X(FriendedKQItemID, u"Friended KQ", "66AFDC2B-F789-4AD6-8EAC-EF32962D25FB")                          \
    X(ProjectJQLibpItemID, u"JQLibp", "CF31838A-5E97-4315-AE50-9EBA613BCBBB")

// The constants are inline, so each has one address in the whole program, however many files
// include this header. They are constexpr, so the table of names can store their addresses at
// compile time, and no code depends on the order in which files are initialized. The text isn't
// needed here.
#define FQ_DECLARE_TYPE(Name, text, guid) inline constexpr _GUID Name = GuidOf(guid);
// The macro ends with its own semicolon, so the rows need no separator.
FQ_PROJECT_ITEM_TYPES(FQ_DECLARE_TYPE)
#undef FQ_DECLARE_TYPE

// Accepts a type name in upper or lower case, also one of an older version, and "{GUID}". Stores the null GUID for
// anything else.
void TypeNameToGUID(OrNull<const char16_t*> name, _GUID* guid);
