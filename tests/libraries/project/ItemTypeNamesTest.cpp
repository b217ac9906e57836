/*
 * Runs a table of type names through TypeNameToGUID, which ignores case, also accepts a GUID as
 * text, and gives the null GUID for what it doesn't know.
 */
#include "libraries/project/ItemTypeNames.h"
#include <gtest/gtest.h>

TEST(TypeNameToGUID, GivesTheTypeOrNull)
{
    const struct { const char16_t* name; _GUID guid; } cases[] = {
        {u"fOLDER", SoftwareFolderItemID},
        {u"Source", SoftwareRootItemID},
        {u"JQLibp", ProjectJQLibpItemID},
        {u".NET Interop Assembly", BuildAssemblyItemID},
        {u"{509ACF29-5f28-4dce-807b-da09fbf6fcf8}", IIOFunctionBlockItemID},
        {u"User-Defined Class", ProjectUDClassLibItemID},
        {u"User-defined Control", ProjectWigletLibraryItemID},
        {u"Localhost", gNullJQGuid},
        {u"Gadget", gNullJQGuid},
        {u"", gNullJQGuid},
        {nullptr, gNullJQGuid},
        {u"{509acf29-5f28-4dce-807b-da09fbf6fcfX}", gNullJQGuid},
        {u"A type name that has as many as it has", gNullJQGuid},  // has 38 characters, like a GUID
    };
    for (const auto& c : cases) {
        // Starts with a value that no row expects, so a call that leaves the output untouched
        // fails too.
        _GUID guid = KQItemID;
        TypeNameToGUID(c.name, &guid);
        EXPECT_TRUE(guid == c.guid) << &c - cases;
    }
}
