// Codes for the kinds of link objects, references and library items, for files, hosts, and code that doesn't include
// their classes. Codes used only by the class of a kind are defined in that class.
#pragma once
#include "core/Types.h"

// The code of a class of objects, references or items: the class's kType.
using KindCode = QuadChar;

constexpr KindCode
    kLinkBaseType = MakeQuadChar("BASE"),               // base of all objects and references; never an object's own kind

    // Objects
    kAnyKQLinkObjType = MakeQuadChar("BSKQ"),           // base of the next three kinds
    kKQLinkObjType = MakeQuadChar("JQIN"),
    kControlKQLinkObjType = MakeQuadChar("JQCC"),
    kPolyKQLinkObjType = MakeQuadChar("POLY"),
    kDSLinkObjType = MakeQuadChar("KQDS"),              // a unit's data space
    kLibraryLinkObjType = MakeQuadChar("LIBR"),         // also base of the next three kinds
    kClassLinkObjType = MakeQuadChar("CLIB"),
    kPackedLibraryLinkObjType = MakeQuadChar("LIBP"),
    kStatechartLibraryType = MakeQuadChar("JQSC"),
    kLibraryDataLinkObjType = MakeQuadChar("LDLO"),
    kClassAPILinkObjType = MakeQuadChar("UDPI"),
    kExtLibLinkObjType = MakeQuadChar("XLib"),
    kExtFuncLinkObjType = MakeQuadChar("XFun"),
    kCodeNodeLinkObjType = MakeQuadChar("JQSB"),
    kScriptLinkObjType = MakeQuadChar("SFTB"),
    kFilePathLinkObjType = MakeQuadChar("XFil"),
    kVariableLinkObjType = MakeQuadChar("VrLO"),

    // References of units
    kAnyItemRef = MakeQuadChar("KQ2X"),                 // to any object
    kAnyKQRef = MakeQuadChar("BSVB"),                   // to a unit
    kCallRef = MakeQuadChar("KQKQ"),
    kProgramReturnRef = MakeQuadChar("KQPR"),           // to a unit whose results contain the types of the run
    kPolyRef = MakeQuadChar("KQPV"),
    kControlRef = MakeQuadChar("KQCC"),
    kAdaptiveRef = MakeQuadChar("KQAV"),
    kInstanceRef = MakeQuadChar("KQIV"),
    kStaticRef = MakeQuadChar("BSVR"),                  // the refer has a static reference to the unit
    kMethodRef = MakeQuadChar("KQPI"),                  // to a method of a class
    kOwnerRef = MakeQuadChar("IVOV"),                   // to the unit whose file contains the refer
    kOwningLibraryRef = MakeQuadChar("KQLB"),
    kLibraryDataRef = MakeQuadChar("V2LD"),             // to a value stored in a library
    kVariableRef = MakeQuadChar("KQVB"),                // to a shared variable

    // Of data spaces
    kDataSpaceRef = MakeQuadChar("DSLR"),               // base of the references of data spaces
    kDSToDSRef = MakeQuadChar("DSDS"),
    kExtFuncRef = MakeQuadChar("DSEF"),
    kCodeNodeRef = MakeQuadChar("DSCN"),
    kScriptRef = MakeQuadChar("DSSC"),

    // Of libraries and classes
    kLibraryToKQRef = MakeQuadChar("LBAB"),             // also base of the next three kinds
    kAnyMemberRef = MakeQuadChar("C2kq"),               // base of the next two kinds
    kMemberRef = MakeQuadChar("C2KQ"),
    kPrivateDataRef = MakeQuadChar("C2Pr"),
    kLibraryToFileRef = MakeQuadChar("LBFL"),

    // Items of libraries
    kFolderItem = MakeQuadChar("LBFL"),
    kKQItem = MakeQuadChar("LBKQ"),
    kSubLibraryItem = MakeQuadChar("LBLB"),
    kVariableItem = MakeQuadChar("LBVR"),
    kFileItem = MakeQuadChar("LBFI"),
    kNonFileItem = MakeQuadChar("LBNF"),
    kDataItem = MakeQuadChar("LBDI"),
    kHelpItem = MakeQuadChar("LBHE"),
    kHyperlinkItem = MakeQuadChar("LBHL"),
    kMemberItem = MakeQuadChar("CMem"),                 // this and the next two: only in classes
    kPropertyDefItem = MakeQuadChar("CDef"),
    kPrivateDataItem = MakeQuadChar("CPrv");
