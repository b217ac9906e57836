// Classes whose methods are units that the build made.
#pragma once
#include "support/ClassFiles.h"
#include "support/Places.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include <filesystem>

inline TDR ClassData(const char* name) { return TDRCluster(TDWCluster("data") << TDWInt32(name)); }

// Returns what a class remembers of a unit with these terminals and flags.
inline std::string FactsOfMember(const std::vector<std::pair<TDR, uint32_t>>& terminals)
{
    TDWFunction pane(nullptr);
    for (const auto& [type, flags] : terminals) {
        pane << type;
        EXPECT_EQ(pane.AppendTerminalFlags(TerminalFlags(flags)), kNoErr);
    }
    return ClassFile::Property("FQ.ClassItem.ConnectorPane", "Bin", ClassFile::Binary(ClassFile::PaneBytes(pane.CheckIn()))) +
           ClassFile::Property("FQ.ClassItem.ExecutionSystem", "Int", "-1") + ClassFile::Property("FQ.ClassItem.Priority", "Int", "1");
}

// The same for a method. Its first terminal takes the object, and its last one may give the object back.
inline std::string FactsOfMethod(const char* cls, bool givesBack = false)
{
    uint8_t name[256];
    QualifiedName parts;
    EXPECT_EQ(parts.FromString(cls) | QualifiedNameToPStrHack(parts, name), kNoErr);
    const TDRUDClassInst value(0, nullptr, name, nullptr);
    std::vector<std::pair<TDR, uint32_t>> terminals = {{value, kTerminalDynamicDispatch}, {GetiL(), 0}, {GetiL(), kTerminalOutput}};
    if (givesBack)
        terminals.emplace_back(value, kTerminalOutput | kTerminalDynamicDispatch);
    return FactsOfMember(terminals);
}

// Writes the class of a pump, and a class that inherits from it and overrides its method.
inline void WritePumps(const std::filesystem::path& folder)
{
    constexpr auto kAgain = std::filesystem::copy_options::overwrite_existing;
    const std::filesystem::path units = UNIT_FILES;
    std::filesystem::create_directory(folder / "turbo");
    std::filesystem::copy_file(units / "flow.kq", folder / "flow.kq", kAgain);
    std::filesystem::copy_file(units / "turboflow.kq", folder / "turbo/flow.kq", kAgain);
    const int32_t speed = 42;
    ClassFile pump("Pump.jqclass", ClassData("speed"), &speed);
    pump.members = {{"flow.kq", true, 1, FactsOfMethod("Pump.jqclass", true)}};
    pump.Write();
    ClassFile turbo("Turbo.jqclass", ClassData("boost"));
    turbo.parent = "Pump.jqclass";
    turbo.members = {{"flow.kq", true, 1, FactsOfMethod("Turbo.jqclass", true), "turbo/"}};
    turbo.Write();
}
