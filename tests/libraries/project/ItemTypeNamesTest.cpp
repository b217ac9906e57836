#include "libraries/project/ItemTypeNames.h"
#include <gtest/gtest.h>

struct TypeNameCase {
    const char16_t* name;
    _GUID guid;
};
class TypeNameToGUIDTest : public testing::TestWithParam<TypeNameCase> {};

TEST_P(TypeNameToGUIDTest, GivesTheTypeOrNull)
{
    _GUID guid = KQItemID;
    TypeNameToGUID(GetParam().name, &guid);
    EXPECT_TRUE(guid == GetParam().guid);
}

INSTANTIATE_TEST_SUITE_P(Names, TypeNameToGUIDTest, testing::Values(
    TypeNameCase{u"fOLDER", SoftwareFolderItemID}, TypeNameCase{u"Source", SoftwareRootItemID},
    TypeNameCase{u"JQLibp", ProjectJQLibpItemID}, TypeNameCase{u".NET Interop Assembly", BuildAssemblyItemID},
    TypeNameCase{u"{509ACF29-5f28-4dce-807b-da09fbf6fcf8}", IIOFunctionBlockItemID},
    TypeNameCase{u"User-Defined Class", ProjectUDClassLibItemID}, TypeNameCase{u"User-defined Control", ProjectWigletLibraryItemID},
    TypeNameCase{u"Localhost", gNullJQGuid}, TypeNameCase{u"Gadget", gNullJQGuid}, TypeNameCase{u"", gNullJQGuid},
    TypeNameCase{nullptr, gNullJQGuid},
    // As long as a GUID, but none.
    TypeNameCase{u"{509acf29-5f28-4dce-807b-da09fbf6fcfX}", gNullJQGuid},
    TypeNameCase{u"A type name that has as many as it has", gNullJQGuid}));
