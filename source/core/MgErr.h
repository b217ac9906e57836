// The engine's error codes. Files, peers and compiled programs know them by number, so a number never changes, and
// each has one name. Users read the texts in resources/errors. 0 always means success.
//
// Some areas also have their own numbers, which may overlap with these: settings files, formats, GPIB, downloads from
// hosts, and results of outside libraries. A header of each area lists its numbers.
#pragma once
#include <cstdint>

using MgErr = int32_t;

constexpr MgErr
    kNoErr = 0,
    kArgErr = 1,                // bad argument, or a null output pointer
    kMemErr = 2,                // out of memory
    kHandleErr = 3,             // not a valid handle or pointer
    kEndOfFileErr = 4,          // end of file or bad position
    kFileLockedErr = 5,
    kIOErr = 6,                 // any other input or output failure
    kNotFoundErr = 7,           // file, folder or library not found
    kPermissionErr = 8,         // no permission, or read-only; also an invalid port
    kDiskFullErr = 9,
    kExistsErr = 10,
    kTooManyFilesErr = 11,
    kFileTypeErr = 12,          // file type not supported here
    kNotResourceFileErr = 13,   // also a resource refnum that isn't open
    kDuplicateResourceErr = 14,
    kResourceNotFoundErr = 15,  // resource, resource type or symbol
    kNoElementErr = 16,         // a host named a queue element that doesn't exist
    kConfigNoTypeErr = 19,      // no configuration type has that code
    kConfigNotSetErr = 20,      // not configured: the caller keeps its default
    kConfigBadTextErr = 21,     // configuration text that cannot be parsed
    kConfigMemErr = 22,
    kCodeLinkErr = 23,          // code resource that cannot be linked
    kOldCodeErr = 24,           // code resource in an obsolete form
    kDeviceNotOpenErr = 36,
    kDriverErr = 37,            // driver missing or failed
    kNoRequestBlockErr = 38,
    kElementResetErr = 41,      // the run was reset while the element was working
    kFailureErr = 42,           // general failure, also any foreign exception
    kCancelledErr = 43,
    kNotSupportedErr = 53,      // not supported on this target

    // Connections, and other operations that answer later
    kBadAddressErr = 54,        // bad address or unknown host
    kInProgressErr = 55,        // not a failure: the answer follows later
    kNetTimeoutErr = 56,
    kConnBusyErr = 57,
    kProtocolErr = 58,          // protocol or operation not supported on this target
    kNetDownErr = 59,           // network down, unreachable or reset
    kAddressInUseErr = 60,      // also: another thread already waits at the listener
    kNoBufferSpaceErr = 61,
    kConnAbortedErr = 62,
    kConnRefusedErr = 63,
    kNotConnectedErr = 64,
    kIsConnectedErr = 65,
    kConnClosedErr = 66,        // connection closed by the peer, or by NCClose

    kNoOccurWaitErr = 68,       // occurrence wait that was never created
    kOccurGoneErr = 69,         // handler armed for an occurrence that no longer exists
    kOccurRingFullErr = 70,
    kNoDatalogErr = 71,
    kCorruptErr = 74,           // buffer overrun, corrupt record, failed check of the memory zone
    kFormatTypeErr = 81,        // the conversion doesn't fit its argument
    kFormatCodeErr = 82,        // unknown conversion
    kFormatTooFewErr = 83,      // too few conversions
    kFormatTooManyErr = 84,
    kFormatMatchErr = 85,       // the text being read differs from the format
    kSignatureErr = 89,
    kNoAttributeErr = 90,       // the variant has no attribute of that name
    kMismatchedTypeErr = 91,    // a value cannot be converted to the type asked for
    kNotAnAppErr = 101,
    kOtherIVIDriverErr = 102,
    kNoIVIClassErr = 103,       // no IVI class, or no session
    kMulticastOnPlainErr = 108,
    kPlainOnMulticastErr = 109,
    kNoMulticastGroupErr = 110,
    kReceiveOnlyErr = 111,
    kSendOnlyErr = 112,
    kMessageTooLongErr = 113,
    kBufferEmptyErr = 114,
    kBufferFullErr = 115,
    kFlattenedDataErr = 116,    // corrupt flattened data
    kGuidTextErr = 121,
    kNewerFileErr = 122,        // file format newer than this engine
    kTimeoutErr = 123,
    kZeroByteErr = 124,         // a text meant for a C string contains a 0 byte

    // Program units and their callers
    kWrongStateErr = 1000,      // not possible in the present state of the unit or object
    kNoPanelEventsErr = 1001,
    kKQBadErr = 1003,           // the unit cannot run
    kNotInMemoryErr = 1004,     // no such unit or object in memory
    kNoCodeLoadedErr = 1011,    // the received data has no code for this target
    kNoCodeForPlatformErr = 1012,
    kNotOnTargetErr = 1013,     // a member that only other targets support
    kUnspecifiedErr = 1018,
    kBadAppRefErr = 1025,
    kBadKQRefErr = 1026,        // also an invalid unit number from a host or client
    kNotReservedErr = 1027,     // the unit isn't reserved, or is being called
    kNoPropertyErr = 1028,      // no property has that number
    kReadOnlyErr = 1029,        // the property is read-only
    kHeldByOthersErr = 1030,
    kWrongPaneErr = 1031,       // the unit's type differs from the one that the caller expects, or can't change now
    kForbiddenErr = 1032,       // forbidden for remote clients, or by the settings
    kWrongKQKindErr = 1035,     // not possible for units of this kind
    kNoMethodErr = 1036,        // no method has that number
    kPeerVersionErr = 1037,     // the peer's version is too old or too new
    kStoppedErr = 1039,         // reset before it had finished, or the answering side is gone
    kRecursionErr = 1042,       // recursion: the unit already runs further up in this chain of calls
    kNotInThisSystemErr = 1043,  // available only in systems in which programs are written
    kKQLockedErr = 1044,
    kNothingToCloseErr = 1045,
    kNoScriptInstanceErr = 1046,
    kScriptInputErr = 1047,
    kScriptOutputErr = 1048,
    kBadScriptErr = 1049,
    kScriptRunErr = 1050,
    kOtherKQInMemoryErr = 1051,  // another version of the unit is in memory than the one that the host sends
    kNoScriptServerErr = 1053,
    kBadObjRefErr = 1055,       // the refnum's object doesn't exist, or no longer exists
    kWrongClassErr = 1057,      // the object isn't of the class asked for
    kWrongFileKindErr = 1059,   // the file is neither a unit nor a class, or is a folder
    kNotImplementedErr = 1072,  // also data of a type that has no objects
    kNotDebugCapableErr = 1076,
    kMissingExternalErr = 1078,
    kStartupAppMissingErr = 1079,
    kStartupAppInvalidErr = 1080,
    kMissingValueErr = 1088,    // a required value is missing
    kScriptRunSomewhereErr = 1089,
    kUnknownMessageErr = 1091,
    kTypeDiffersErr = 1094,     // the queue of that name has elements of another type
    kOnlyReentrantErr = 1096,
    kExternalExceptionErr = 1097,
    kNoSuchNameErr = 1100,      // no queue has that name

    // Values in XML
    kXMLNoTextErr = 1102,
    kXMLNoValueErr = 1103,      // an element for a value is missing
    kXMLNoEndErr = 1104,
    kXMLNoChildErr = 1105,      // a part of the element is missing or misplaced
    kXMLMismatchErr = 1106,     // the value has another type, or elements aren't nested properly
    kXMLEnumItemsErr = 1107,    // the enumeration has other items
    kXMLBadValueErr = 1108,
    kXMLUnreadableErr = 1109,   // data of that type can't be read

    kNoOMClassMgrErr = 1112,    // no manager is responsible for the OM id
    kNoOMClassErr = 1113,       // the class of the OM id is unknown
    kFeedReadOnlyErr = 1114,
    kFeedWriteOnlyErr = 1115,
    kUnitCannotLoadErr = 1124,
    kNewerVersionErr = 1125,    // a unit, library, project or datalog from a newer system
    kOlderVersionErr = 1126,    // a unit, library, project or datalog from a system that is too old
    kIsTemplateErr = 1127,
    kUnresponsiveErr = 1130,
    kFeedIsWaitingErr = 1132,   // read while the feed waits for something other than a connection or data
    kFeedIsConnectingErr = 1133,
    kFeedWaitsForDataErr = 1134,
    kLibraryFailedErr = 1138,   // the library threw an exception
    kNoFeedModuleErr = 1143,
    kNoMemoryForDataErr = 1156,
    kCompletedErr = 1170,       // not an error: the clump continues. 0 tells it to wait
    kFeedIsBusyErr = 1180,
    kFeedNotAcknowledgedErr = 1183,
    kStaticCallUsesItErr = 1198,
    kNoSuchElementErr = 1304,   // index outside the array

    // Panels on other machines
    kClientAddressErr = 1341,
    kPanelProtocolErr = 1344,
    kPanelVersionErr = 1345,
    kPanelNotSentErr = 1348,    // the unit doesn't exist, or can't be sent
    kPanelRefusedErr = 1349,
    kPanelBrokenErr = 1350,
    kPanelKindErr = 1351,
    kPanelNotFoundErr = 1352,
    kPanelEditedErr = 1353,

    // Classes, libraries and contexts
    kPlaceholderClassErr = 1373,
    kNotAuthorizedErr = 1379,
    kLibraryAccessErr = 1390,   // the unit is private to its library
    kClassNotInMemoryErr = 1393,
    kNoImplementationErr = 1394,
    kNotOfExpectedClassErr = 1400,
    kNewerClassDataErr = 1401,
    kUnknownClassDataErr = 1402,  // data of a class version that the class no longer knows
    kClassDataMismatchErr = 1403,
    kNoTargetsPathErr = 1407,
    kNoNodeNameErr = 1418,
    kNoContextNameErr = 1420,
    kNoShortNameErr = 1421,
    kNoExecBehaviorErr = 1422,  // the context can't run units
    kNoContextErr = 1424,
    kNoProtocolContextErr = 1425,
    kContextNameTakenErr = 1426,
    kOtherContextFlagsErr = 1427,
    kNoSuchCommandErr = 1429,
    kNotAbsolutePathErr = 1430,
    kNewerArchiveErr = 1438,
    kDebuggedAlreadyErr = 1443,
    kNoDebuggableUnitErr = 1444,
    kNameTakenErr = 1445,       // a unit of that name is already in memory
    kNotOfTargetClassErr = 1448,
    kOlderLibraryErr = 1452,
    kOtherContextErr = 1486,
    kQueueContextErr = 1491,    // the queue belongs to another application context
    kNotifierContextErr = 1492,
    kBadLibraryErr = 1498,
    kOthersEventErr = 1500,     // the event belongs to another application context
    kBadLocatorReplyErr = 1509,
    kLocatorRefusedErr = 1510,
    kNoServicePortErr = 1511,   // no service of that name is known
    kContextEndsErr = 1512,
    kNoSuchFieldErr = 1514,     // index outside the cluster
    kDamagedGuardErr = 1516,    // an external function wrote past the end of its data
    kNotResolvedErr = 1527,     // a class or one of its ancestors isn't fully loaded
    kNoCloneErr = 1529,
    kImplementationNotReservedErr = 1530,
    kBadClassErr = 1531,
    kNoFurtherLoadsErr = 1532,  // the application instance is closing
    kSectorSizeErr = 1544,
    kSectorAlignmentErr = 1545,
    kZeroLengthErr = 1548,      // a queue of length 0
    kKQKindErr = 1553,          // units of that kind aren't possible here
    kBadDataValueRefErr = 1556,
    kLockedTwiceErr = 1557,
    kOtherValueTypeErr = 1558,
    kNeedsFriendsErr = 1559,
    kItselfAsFriendErr = 1560,
    kForeignFriendErr = 1561,
    kOlderPackedLibraryErr = 1571,
    kOtherPlatformErr = 1573,

    kAutomationErr = 3001,      // no automation object is available
    kNoTypedAccessErr = 8383;   // the variant's value has another kind than requested
