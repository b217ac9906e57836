// The engine must have all functions that external code calls by name, whether or not the engine itself calls them.
#include "app/interfaces/SmallExports.h"
#include "support/HeldClock.h"
#include "support/Places.h"
#include <algorithm>
#include <elf.h>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <set>
#include <string>
#include <vector>

// Returns the names that the dynamic linker finds. Other parts of the file have the names of all functions.
static std::set<std::string> ExportedNames()
{
    // The engine is read as a 32-bit ELF file, straight from disk and without being loaded. Where
    // it can't be opened, the reads below do nothing and the header stays zero. There are then no
    // sections, and the result is an empty set.
    std::ifstream file(ENGINE_PROGRAM, std::ios::binary);
    // Offsets in ELF headers count from the start of the file, so seekg gets them as they are.
    // Once a seek or read has failed, the stream ignores later ones, and their targets keep the
    // zeros they were made with.
    const auto read = [&](uint32_t at, auto* to, size_t size) { file.seekg(at).read(reinterpret_cast<char*>(to), std::streamsize(size)); };
    Elf32_Ehdr header{};
    read(0, &header, sizeof header);
    std::vector<Elf32_Shdr> sections(header.e_shnum);
    read(header.e_shoff, sections.data(), sections.size() * sizeof(Elf32_Shdr));
    // SHT_DYNSYM marks the table that the dynamic linker searches. SHT_SYMTAB would also hold
    // local functions, which no library can find by name.
    const auto table = std::ranges::find(sections, uint32_t(SHT_DYNSYM), &Elf32_Shdr::sh_type);
    // With an empty result, ExpectExports reports all the names it was given, so an unreadable
    // engine can't pass for a complete one.
    if (table == sections.end())
        return {};
    // The section header gives a size in bytes. An Elf32_Sym takes 16 of them, so a table of 512
    // bytes has 32 symbols.
    std::vector<Elf32_Sym> symbols(table->sh_size / sizeof(Elf32_Sym));
    read(table->sh_offset, symbols.data(), symbols.size() * sizeof(Elf32_Sym));
    // The sh_link of a symbol table is the index of the section with its texts. These lie one
    // after another, each ended by a zero, and st_name is an offset among them. That is why
    // c_str() + st_name below yields one whole name.
    std::string texts(sections[table->sh_link].sh_size, 0);
    read(sections[table->sh_link].sh_offset, texts.data(), texts.size());
    std::set<std::string> names;
    // Symbols in SHN_UNDEF are those that the engine itself takes from other libraries. If they
    // counted, a function that the engine merely calls would seem to be exported. The empty first
    // entry of the table drops out the same way.
    for (const Elf32_Sym& symbol : symbols)
        if (symbol.st_shndx != SHN_UNDEF)
            names.insert(texts.c_str() + symbol.st_name);
    return names;
}

// Takes its set by value and strikes out what the engine exports, so what remains is the list for
// the failure message. A name that is exported but not asked for is no failure. An empty set
// passes, so a caller that reads its names from elsewhere must check that it has some.
static void ExpectExports(std::set<std::string> missing)
{
    // The engine file is read once, at the first call, and the tests that run later in the same
    // process share the result.
    static const std::set<std::string> exported = ExportedNames();
    std::erase_if(missing, [](const std::string& name) { return exported.contains(name); });
    // As this is an EXPECT, a test with several lists goes on to the next list after a failure,
    // and one run shows the missing names of them all.
    EXPECT_TRUE(missing.empty()) << testing::PrintToString(missing);
}

// A site's libraries may call any of these. Its programs would stop at a function that has lost its name.
TEST(Exports, KeepTheirNames)
{
    // The iterator splits the file at white space, so the list may have several names in a line,
    // but a remark in it would be taken for names.
    std::ifstream file(std::string(gSourceFolder) + "/tests/engine/external/exports.txt");
    const std::set<std::string> names(std::istream_iterator<std::string>(file), {});
    // A list that can't be opened looks like an empty one, and ExpectExports would accept that.
    EXPECT_FALSE(names.empty());
    ExpectExports(names);
}

TEST(Exports, AreInTheEngine)
{
    // Names are compared as they stand in the symbol table. A function that loses its C linkage
    // gets a mangled name there and counts as missing. The last two are such mangled names on
    // purpose: the type info and the virtual table of the class vntException, whose name has 12
    // letters. Code that throws or catches the class refers to its type info.
    ExpectExports({"GetALong", "SaveRunTimeDialogKQs", "DisableCursorClick", "EventLoggingEnumLogEntry", "GValidateErrorCodes", "GetErrorPaths",
                   "GetErrorString", "GetLangStr", "TDStandardize", "CreateJQClassInstance", "BitwiseFlattenTDR", "DNReleaseCookie",
                   "SCHasConfigDialog", "SCDbgNotify", "DbgPrintf", "DbgPrintfv", "BtSetModeCover", "BtGetModeCover", "BtRfCommServiceQueryCover",
                   "FpgaSdkConvertVariantData", "JQClassPathFromInstance", "JQClassDefaultInstanceFromPath", "RefStoreSupport_Run",
                   "REdLoadResFile", "REdSaveResFile", "GetHiResRelativeSeconds", "PostJQUserEvent", "JQGetExampleDescription",
                   "CallInstrument", "JQImageToPNG", "ImplementerExists", "OneButtonAlert", "GNumNonProxyCallers_For_RTSM_Only",
                   "JQSetDefaultPrinter", "JQImageToGIF", "VNTGenerateRandomData", "_ZTI12vntException", "_ZTV12vntException"});
}

TEST(Exports, WorkOnDataOfAnyType)
{
    ExpectExports({"CopyString", "CopyDataTDRPtr", "DataSizeTDR", "JqVariantFlattenExp", "JqVariantUnFlattenExp", "JqVariantGetContentsAsText",
                   "TypeStringToJqVariant", "BldDllConvertJQDataToFQCOMTDR", "BldDllConvertFQCOMToJQDataTDR"});
}

TEST(Exports, AnswerForTargets)
{
    ExpectExports({"JQContextGetName", "JQContextGetTargetLibChain", "JQContextGetBoundFileAndPath", "TargetAppGetConfigSettings",
                   "TargetAppSetConfigSettings", "TargetURL", "TargetClassName", "LocateFileByTargetDirChain", "LocateTargetFile",
                   "TargetGetPPSymbol", "TargetModelName", "TargetIfdefinedPPSymbol", "TargetProject", "TargetItemFromAppRef", "IsBuildContext",
                   "GetComputingDeviceConfig"});
}

TEST(Exports, HaveTheCallsOfInstruments)
{
    ExpectExports({"VisaFindRsrc", "VisaClose", "VisaRead", "VisaWrite", "VisaAssertTrigger", "VisaReadSTB", "VisaClear", "VisaAccess", "VisaSetBuf",
                   "VisaFlush", "VisaGPIBREN", "VisaCommandQuery", "VisaOpen", "VisaAssertIntSig", "VisaAssertUtilSig", "VisaMapTrigger", "VisaUnMapTrigger",
                   "VisaReadToFile", "VisaWriteFromFile", "VisaGpibCommand", "VisaGpibControlAtn", "VisaGpibPassControl", "VisaGpibSIC",
                   "VisaCallNeedsUnitAccess", "MaxNewDialog", "GetTargetStringForAssistant", "GPIBUnitAccess", "GPIBCloseDevOrUnit"});
    // This second list is checked even if the first one has failed.
    ExpectExports({"ParseAddressString", "ParseMiscString", "MakeAddress", "SetGPIBTimeout", "TradGPIBWrite", "TradGPIBRead", "TradGPIBClr", "TradGPIBTrg",
                   "TradGPIBWait", "TradGPIBStatus", "TradGPIBSPoll", "TradGPIBMisc", "TradGPIBInit", "GPIB4882", "GPIB4882WaitSRQ",
                   "OculRegisterNewSesn", "OculReturnIDs", "OculUnRegisterSesn"});
}

TEST(Exports, FindFoldersAndFilesInContainers)
{
    ExpectExports({"FGetSpecialDir", "FLibDir", "FKQLibDir", "FUserLibDir", "FInstrLibDir", "FMenusDir", "FHelpDir", "FProjectDir", "FTopKQDir",
                   "FDefaultDataLocDir", "FInstantiationCacheDir", "PathIsPseudoPath", "PseudoPathToPath", "PathToPseudoOrRelPath",
                   "DoPseudoPathsMatch", "FileInContainer", "FExistsUseContainer", "FLanguageResDir", "NewAppPath",
                   "FindModulePathOfAddress", "HasRezExt", "PStrHasRezExt", "PStrStripRezExt", "PStrAppendRezExt"});
}

TEST(Exports, HaveTheTypesOfVariants)
{
    std::set<std::string> names;
    // These are the ends of the names. "GetInfo", for example, is looked up as
    // GVariantTDR_GetInfo, so a new entry must come without the prefix.
    for (const char* name : {"ContainsTypeDef", "DisconnectFromTypeDef", "GetArrayInfo", "GetClusterInfo", "GetColumnVectorInfo", "GetEnumInfo",
                             "GetGenericity", "GetInfo", "GetJQClassInfo", "GetKQInfo", "GetMDTInfo", "GetNumericFxpInfo", "GetNumericInfo",
                             "GetPolyKQInfo", "GetRandomNumberForType", "GetRefnumInfo", "GetStringInfo", "GetTagInfo", "GetTypedefPath", "GetUnitInfo",
                             "GetUserDefinedClassRelationship", "GetUserDefinedRefnumInfo", "GetUserDefinedTagInfo", "GetUserDefinedTagRefnumInfo",
                             "ModifyArray", "ModifyCluster", "ModifyColumnVector", "ModifyGenericity", "ModifyKQ", "ModifyName", "ModifyNumeric",
                             "ModifyNumericFxpBitInfo", "ModifyNumericFxpIncludeOverflowStatus", "ModifyNumericFxpRangeInfo", "ModifyRefnum",
                             "ModifyRefnumContainedType", "ModifyString", "ModifyTag", "ModifyUserDefinedRefnum", "ModifyUserDefinedTag",
                             "ModifyUserDefinedTagRefnum"})
        names.insert("GVariantTDR_" + std::string(name));
    ExpectExports(names);
}

TEST(Exports, HaveTheCallsForSessionsRegistersAndEvents)
{
    ExpectExports({"VNewSesn", "VDisposeSesn", "VCookieToSesn", "SesnToCookieDSTM", "SesnToCookie", "VGetAllOpenSessions", "VisaSetAttribute",
                   "VisaGetAttribute", "VisaStatusDesc", "VisaEnableEvent", "VisaDisableEvent", "VisaDiscardEvents", "VisaWaitOnEvent", "VisaInXX",
                   "VisaInXXEx", "VisaOutXX", "VisaOutXXEx", "VisaMapAddress", "VisaMapAddressEx", "VisaUnmapAddress", "VisaPeekXX", "VisaPokeXX",
                   "VisaMInXX", "VisaMInXXEx", "VisaMOutXX", "VisaMOutXXEx", "VisaLock", "VisaUnlock", "VisaMemAlloc", "VisaMemAllocEx", "VisaMemFree",
                   "VisaMemFreeEx", "VisaMove", "VisaMoveEx", "VisaUSBCtrlIn", "VisaUSBCtrlOut", "VisaGetUSBIntData", "IVIAttributeDSTM",
                   "IVIPrepareDowncastSesn", "IVICookieToSesnDSTM"});
}

TEST(Exports, OpenVariables)
{
    // These names don't follow the patterns of the two loops below, so they stand here in full.
    std::set<std::string> names = {"Variable_GetInfo", "DataExchange_GetInfo", "Variable_GetIOControlNames", "DataExchange_GetIOControlNames",
                                   "fq_variable_GetDataTypeInfo", "fq_variable_GetUtilityInterface", "fq_variable_VarURLFromKavloURL",
                                   "fq_variable_KavloURLFromVarURL",
                                   "SharedVariableRTSharedGetDataPtr", "SharedVariableRTSharedConvertAndGetDataPtr"};
    // A name gets something on both sides here: "Variable" becomes
    // fq_variable_dynamic_Variable_TagOpen. A class that has no such function must stay out of
    // this list.
    for (const char* name : {"NetworkVariable", "NetworkVariableEngine", "SingleProcessVariable", "SingleProcessVariableEngine", "IOVariable",
                             "IOVariableContainer", "IOVariableEngine", "WSQVariable", "WSQVariableContainer", "WSQVariableEngine", "FileVariable",
                             "FileVariableEngine", "Variable", "VariableContainer", "VariableObject", "VariableEngine", "DataExchange"})
        names.insert("fq_variable_dynamic_" + std::string(name) + "_TagOpen");
    // These get the prefix alone, as their ends differ: "SplitURL" becomes
    // fq_variable_dynamic_SplitURL. An entry that ends in TagOpen belongs in the loop above.
    for (const char* name : {"IOVariable_TagOpenProxied", "IOVariableContainer_TagOpenProxied", "IOVariableEngine_TagOpenProxied", "TagLeafClassForTag",
                             "DataExchange_TagLeafClassForTag", "FindSchemeForClass", "SplitURL", "JoinURL", "GetURL", "FindDescendants", "IsKindOf",
                             "VariableEngine_IsKindOf", "VariableObject_TagGet", "VariableObject_TagSet", "VariableObject_TagClose",
                             "VariableObject_TagCloseProxied", "VariableObject_TagBatch", "VariableObject_TagBatchProxied", "VariableEngine_TagGet",
                             "VariableEngine_TagSet", "VariableEngine_TagClose", "VariableEngine_TagCloseProxied", "VariableEngine_TagBatch",
                             "FileVariable_TagGet", "FileVariable_TagSet", "TagHasEmbeddedDataType", "TagGetEmbeddedDataType", "TagSetEmbeddedDataType",
                             "TagCompareUserData", "IOVariable_Force", "IOVariable_Unforce", "IOEngine_GetFaultListTimeCritical", "IOEngine_SyncToIOScan",
                             "IOEngine_ClearFaultConfig", "IOEngine_AddFaultConfig", "IOEngine_ClearAllFaults", "IOEngine_ClearFault",
                             "IOEngine_SetFault", "IOEngine_ClearForcing", "IOEngine_RefreshAutoPublished"})
        names.insert("fq_variable_dynamic_" + std::string(name));
    // The set has the full names and both patterns by now, so one failure lists what is missing
    // from the three groups.
    ExpectExports(names);
}

TEST(Exports, HaveTheRoutinesForTextsNumbersAndEvents)
{
    ExpectExports({"StrLen", "PStrCpy", "CPStrIndex", "LStrCmp", "SetLStrHandleText", "SPrintf", "PPrintf", "HPrintf", "LStrPrintf", "LStrAppendPrintf",
                   "NumToText", "TextToNum", "DecStrToNum", "ConvertNum", "QSort", "BinSearch", "RandomGen", "InstallQuitNotification",
                   "JQShutDown", "WPostEvent", "WMainLoop", "WAlert", "WGetNestingLevel", "WIsAtRootLevel", "WProxyRootLoop", "WGetNextEvent",
                   "WCountReadyEvents", "WSetEventFilterProc", "WPostProcEvent", "WPurgePostedProcEvents"});
    ExpectExports({"IsDigit", "IsAlpha", "IsPunct", "IsLower", "IsUpper", "ToLower", "ToUpper", "HexChar", "GetDecimalPoint", "SetDecimalPoint",
                   "NextCharIndex", "StrEqual", "StrNCaseEqual", "LStrArrayResize", "NumClass", "NumSize", "Min", "Max", "Abs", "ClassifyFloatNumber",
                   "GetFPClass", "Float64ToFloatExt", "FloatExtToFloat64", "PolarToRectangular", "AbsTimeToText", "RelTimeToText", "FractionText",
                   "TimeCodePlaceholder", "TextToAbsTime", "TextToAbsTimeFromG", "GetExpandedTimeFormat", "TextToRelTime", "Pin", "RndToNearest",
                   "RndToNearestU32", "RndToNearestI64", "RndToNearestU64", "LookupValueName", "GetAppArgs", "ResizeHandleRegion"});
    std::set<std::string> numbers;
    // "DPi" stands for GetDPi, "EOne" for GetEOne.
    for (const char* name : {"SInfinity", "SNegInfinity", "DInfinity", "DNegInfinity", "DNaN", "DPi", "DHalfPi", "DTwoPi", "EInfinity", "ENegInfinity",
                             "ENaN", "EPi", "EHalfPi", "ETwoPi", "EOne", "EZero"})
        numbers.insert("Get" + std::string(name));
    // "Int8" stands for Float64ToInt8. The conversions from FloatExt are written out below,
    // because just the two 64-bit ones are asked for.
    for (const char* type : {"Int8", "Int16", "Int32", "Int64", "UInt8", "UInt16", "UInt32", "UInt64"})
        numbers.insert("Float64To" + std::string(type));
    numbers.insert({"FloatExtToInt64", "FloatExtToUInt64"});
    ExpectExports(numbers);
}

TEST(Exports, AnswerForWhatOnlyAScreenShows)
{
    ExpectExports({"OpenSubWindow", "ControlHelpWindow", "GetHelpWindowStatus", "ControlOnlineHelp", "ProgRetrieveRun", "SceneGraphProcessUpdateQueue",
                   "EIOGetLocalConfigLinkRefCount"});
}

TEST(Exports, MeasureTimeByTheTargetsClock)
{
    // The clock must be held before the first reading. The real time that passes between the two
    // calls would otherwise add to the difference.
    const HeldClock clock;
    double before = 0, after = 0;
    EXPECT_EQ(GetHiResRelativeSeconds(&before), 0);
    // The clock advances in milliseconds and the function answers in seconds, so 1500 must show as
    // 1.5.
    AdvanceClock(1500);
    EXPECT_EQ(GetHiResRelativeSeconds(&after), 0);
    // The difference is compared, not the readings, as the function may count from any moment. The
    // tolerance leaves room for the rounding of two larger numbers.
    EXPECT_NEAR(after - before, 1.5, 1e-6);
}

TEST(Exports, WriteNumbersAtAnyAddress)
{
    // The number takes bytes 1 to 4. It starts one byte into the array, so the functions can't
    // count on an address that is a multiple of four.
    uint8_t bytes[6] = {};
    EXPECT_EQ(SetALong(bytes + 1, -2), -2);
    // The highest byte comes first, whatever the order of the processor: -2 is 0xFFFFFFFE, so byte
    // 1 is 0xFF and byte 4 is 0xFE. In the opposite order these two would be exchanged. Reading
    // the number back wouldn't reveal that, as both functions could be wrong alike.
    EXPECT_EQ(bytes[1], 0xFF);
    EXPECT_EQ(bytes[4], 0xFE);
    EXPECT_EQ(GetALong(bytes + 1), -2);
}
