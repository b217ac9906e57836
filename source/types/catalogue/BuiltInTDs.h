// The catalogue of built-in descriptors, used for the engine's properties, methods, events and answers. Each one has
// an accessor, which builds the descriptor at the first call. Call accessors only while the type manager runs.
#pragma once
#include "types/core/descriptors/StaticTD.h"

// X(number, accessor). Tables and peers refer to types by these numbers, so a number never changes. Some accessors
// are declared with their kind, in its own header.
#define NUMBERED_TDS(X) \
    X(0, GetVoidTD) X(1, GetiB) X(2, GetiW) X(3, GetiL) X(4, GetiQ) X(5, GetuB) X(6, GetuW) X(7, GetuL) X(8, GetuQ) X(9, GetfS) \
    X(10, GetfD) X(11, GetfX) X(12, GetcS) X(13, GetcD) X(14, GetcX) X(15, GetStringTD) X(16, GetBoolTD) X(17, GetPathTD) \
    X(18, GetPictTD) X(19, GetExt1DTD) X(20, GetClust0TD) X(21, GetJqVariantTD) X(22, GetATime128TD) X(23, GetRectTD) \
    X(24, GetPointTD) X(25, GetPoint32TD) X(26, GetErrorIOCTD) X(27, GetTimeStampTD) X(28, GetJQBusObjRefTD) X(29, GetCpS1DTD) \
    X(30, GetCpD1DTD) X(31, GetCpX1DTD) X(32, GetJQGenericObjRefTD) X(33, GetJQObjAppRefTD) X(34, GetKQObjRefTD) \
    X(35, GetJQObjectFunctionObjRefTD) X(36, GetJQProjectObjRefTD) X(37, GetJQJQTargetObjRefTD) X(38, GetJQTargetItemObjRefTD) \
    X(39, GetJQWigletLibraryObjRefTD) X(40, GetJQHexletLibraryObjRefTD) X(41, GetJQHexletObjRefTD) X(42, GetJQDiagramObjRefTD) \
    X(43, GetJQTerminalObjRefTD) X(44, GetJQProjectItemObjRefTD) X(45, GetJQLibraryObjRefTD) X(46, GetJQTopLevelDiagramObjRefTD) \
    X(47, GetJQPanelObjRefTD) X(48, GetJQConPaneObjRefTD) X(49, GetJQMasterWizObjRefTD) X(50, GetJQControlObjRefTD) \
    X(51, GetJQCopyConflictObjRefTD) X(52, GetJQCopyItemObjRefTD) X(53, GetJQCopyOperationObjRefTD) X(54, GetJQGObjectObjRefTD) \
    X(55, GetJQLibraryDataObjRefTD) X(56, GetJQProjectItemTypeObjRefTD) X(57, GetJQPropertyBagObjRefTD) \
    X(58, GetJQProviderObjRefTD) X(59, GetJQTreeControlObjRefTD) X(60, GetJQVariableObjRefTD) \
    X(61, GetJQTavletPropertyFolderObjRefTD) X(62, GetJQControlTerminalObjRefTD) X(63, GetJQInvokeObjRefTD) \
    X(64, GetJQLocalObjRefTD) X(65, GetJQNodeObjRefTD) X(66, GetJQPropertyObjRefTD) X(67, GetJQTextObjRefTD) \
    X(68, GetJQColorScaleObjRefTD) X(69, GetJQCursorObjRefTD) X(70, GetJQGraphScaleObjRefTD) X(71, GetJQNumericTextObjRefTD) \
    X(72, GetJQPlotObjRefTD) X(73, GetJQRotaryColorScaleObjRefTD) X(74, GetJQSlideScaleObjRefTD) \
    X(75, GetJQColorGraphScaleObjRefTD) X(76, GetJQPaneObjRefTD) X(77, GetJQAbsTimeObjRefTD) X(78, GetJQArrayObjRefTD) \
    X(79, GetJQBooleanObjRefTD) X(80, GetJQClassObjDDORefTD) X(81, GetJQClusterObjRefTD) X(82, GetJQColorBoxObjRefTD) \
    X(83, GetJQColorRampObjRefTD) X(84, GetJQComboBoxObjRefTD) X(85, GetJQCopyExpertObjRefTD) X(86, GetJQSAMPRANameObjRefTD) \
    X(87, GetJQDAQNameObjRefTD) X(88, GetJQHYXTagObjRefTD) X(89, GetJQDecorationObjRefTD) X(90, GetJQDigitalGraphObjRefTD) \
    X(91, GetJQDigitalObjRefTD) X(92, GetJQDigitalTableObjRefTD) X(93, GetJQEnumObjRefTD) X(94, GetJQFacadeKQObjRefTD) \
    X(95, GetJQGenClassRefObjRefTD) X(96, GetJQGenClassTagFlatObjRefTD) X(97, GetJQGenClassTagRefObjRefTD) \
    X(98, GetJQGraphChartObjRefTD) X(99, GetJQIONameObjRefTD) X(100, GetJQIVINameObjRefTD) X(101, GetJQIntensityChartObjRefTD) \
    X(102, GetJQIntensityGraphObjRefTD) X(103, GetJQKnobObjRefTD) X(104, GetJQListBoxObjRefTD) X(105, GetJQMCListboxObjRefTD) \
    X(106, GetJQMeasureDataObjRefTD) X(107, GetJQMethodKQObjRefTD) X(108, GetJQMixedCheckboxObjRefTD) \
    X(109, GetJQMixedGraphObjRefTD) X(110, GetJQNamedNumericObjRefTD) X(111, GetJQNumericObjRefTD) \
    X(112, GetJQNumericWithScaleObjRefTD) X(113, GetJQObjRefNumObjRefTD) X(114, GetJQOleContainerObjRefTD) \
    X(115, GetJQPageObjRefTD) X(116, GetJQPictureObjRefTD) X(117, GetJQPlugInDDOClassHolderObjRefTD) \
    X(118, GetJQPlugInDDOControlObjRefTD) X(119, GetJQPolyKQObjRefTD) X(120, GetJQProjectBuildItemObjRefTD) \
    X(121, GetJQPropertyFolderObjRefTD) X(122, GetJQRadBtnsControlObjRefTD) X(123, GetJQRefNumObjRefTD) X(124, GetJQRingObjRefTD) \
    X(125, GetJQScaleObjRefTD) X(126, GetJQScrollObjRefTD) X(127, GetJQSlideObjRefTD) X(128, GetJQSplitterObjRefTD) \
    X(129, GetJQStringObjRefTD) X(130, GetJQSubPnlObjRefTD) X(131, GetJQTabArrayTabControlObjRefTD) \
    X(132, GetJQTabControlObjRefTD) X(133, GetJQTableObjRefTD) X(134, GetJQTypedRefNumObjRefTD) X(135, GetJQKQRefNumObjRefTD) \
    X(136, GetJQVISANameObjRefTD) X(137, GetJQVariantObjRefTD) X(138, GetJQWaveformChartObjRefTD) \
    X(139, GetJQWaveformGraphObjRefTD) X(140, GetJQTavletLibraryObjRefTD) X(141, GetJQXYGraphObjRefTD) \
    X(142, GetStdPixmapObjRefTD) X(143, GetSubsysKQObjRefTD) X(144, GetJQPathObjRefTD) X(145, GetJQStatechartLibraryRefTD) \
    X(146, GetMultiSegmentPipeTD) X(147, GetUDClassLibraryRefTD) X(148, GetPropMethParamInfoTD) \
    X(149, GetJQPropertyDefItemObjRefTD) X(150, GetStr1DTD) X(151, GetInt1DTD) X(152, GetLong1DTD) X(153, GetUbyt1DTD) \
    X(154, GetULong1DTD) X(155, GetBool1DTD) X(156, GetDbl1DTD) X(157, GetIWord1DTD) X(158, GetIbyt1DTD) X(159, GetUWord1DTD) \
    X(160, GetSingle1DTD) X(161, GetQuad1DTD) X(162, GetUQuad1DTD) X(163, GetPath1DTD) X(164, GetSingle2DTD) X(165, GetAppKindTD) \
    X(167, GetAppTargOSTD) X(168, GetAppTargCPUTD) X(169, GetMonitors1DTD) X(170, GetFPConnStatusTD) X(171, GetPrintMethodsEnum) \
    X(172, GetAppRef1DTD) X(173, GetJQProjectObjRef1DTD) X(174, GetJQLibraryObjRef1DTD) X(175, GetMenuRefTD) \
    X(176, GetPrintFormatEnumTD) X(177, GetFPNetLoadTD) X(178, GetImageDataTD) X(179, GetImgDataToFmtTD) X(180, GetVoidTD) \
    X(181, GetReadLinkInclusion) X(182, GetErrorIOC1DTD) X(183, GetFlatParamArrayTD) X(184, GetJqGetAllCtrlValsVariant1DTD) \
    X(185, GetFeedlinkStatusEnumTD) X(186, GetEventSourceTD) X(187, GetUserEventRefTD) X(188, GetJqVariant1DTD) \
    X(189, GetIrdaDevListTD) X(190, GetDynamicTD) X(191, GetDCOOpDataFlagsDiagTD) X(192, GetCStrTD) X(193, GetPStrTD) \
    X(194, GetConPaneDataTD) X(195, GetEventRegRefTD) X(196, GetPropFixedPointRepRangeTD) X(197, GetPropFixedPointRepBitsTD) \
    X(198, GetJQEventTypeTD) X(199, GetFixedPointTD) X(200, GetStr2DTD) X(201, GetVersionStateClustTD) \
    X(202, GetRKQClockMappingTD) X(203, GetECArrayTD) X(204, GetAbsTimeTD) X(205, GetWaveform1DTD) X(206, GetSub1DWaveformTD) \
    X(207, GetAnalogWaveformTD) X(208, GetCaptionLabelTD) X(209, GetOldReadLinkInfoRetVal) X(210, GetAXServerInfoTD) \
    X(211, GetPaletteMenuInfoTD) X(212, GetJQFQSecDomainsTD) X(213, GetDTTMasterClusterArrayTD) X(214, GetDTTTraceArrayTD) \
    X(215, GetDTTEventGroupsClusterTD) X(216, GetDTTDSLegendArrayTD) X(217, GetKQPriorityEnumTD) X(218, GetKQExecStateTD) \
    X(219, GetKQTypeTD) X(220, GetKQMetricsTD) X(221, GetUDClassInstTD) X(222, GetUDClassMutationRecordTD) \
    X(223, GetUDClassMutationHistoryTD) X(224, GetVoidTD) X(225, GetJQFileTypeEnum) X(226, GetReadLinkInfoRetVal) \
    X(227, GetKQObjRef1DTD) X(228, GetJQGenericObjRef1DTD) X(229, GetJQProjectItemObjRef1DTD) X(230, GetDTTCallChainArrayTD) \
    X(231, GetKQEClassEnumTD) X(232, GetToolKitInfoTD) X(233, GetPrintOrientationEnum) X(234, GetPrintMarginTD) \
    X(235, GetCtrlKQTypeTD) X(236, GetKQFPStateTD) X(237, GetPrintHTMLImgEnumTD) X(238, GetRect1DTD) X(240, GetKQFPBehaviorTD) \
    X(244, GetCTLImpInfoTD) X(245, GetReentrancyTypeTD) X(246, GetJQLibraryVersionTD) X(247, GetJQDocLockStateTD) \
    X(248, GetCtlPositionTD) X(249, GetImageFormatEnumTD) X(250, GetJQConflictChoiceTD) X(251, GetJQConflictChoice1DTD) \
    X(252, GetJQCopyEventRefTD) X(253, GetJQLibraryItemScopeTD) X(254, GetJQProjectItemFQIMArrTD) X(255, GetJQProjectItemFQIMTD) \
    X(256, GetPolyInstClustArrayTD) X(257, GetTDNetworkVariableBindingAccessType) X(258, GetTempLockStateOp) \
    X(259, GetKQFPRuntimePosTypeTD) X(260, GetKQFPScaleModeTD) X(261, GetKQMethSigTD) X(262, GetVariableAlarmAckTypeTD) \
    X(263, GetVariableAlarmOnTD) X(264, GetVariableLoggingStringFormatTD) X(265, GetVariableScalingTypeTD) X(266, GetVariableTD) \
    X(267, GetAutoProjectionTD) X(268, GetCtlBoundsTD) X(269, GetDblCTD) X(270, GetFGBGColorsTD) X(271, GetFontTD) \
    X(272, GetGraphCursorTD) X(273, GetGraphPlotTD) X(274, GetJustificationTD) X(275, GetNumFormatPrecisionTD) \
    X(276, GetSelectionTD) X(277, GetTextColorsTD) X(278, GetTextVerticalArrangementEnumTD) X(279, GetActionKeyBindTD) \
    X(280, GetCtlColorsArrTD) X(281, GetFeedlinkModeTD) X(282, GetFeedlinkStatusTD) X(283, GetDragModeTD) \
    X(284, GetFPBBindingTypeTD) X(285, GetGetImageArrayTD) X(286, GetGridColTD) X(287, GetGrowInfoTD) X(288, GetKeyNavTD) \
    X(289, GetWSQModeTD) X(290, GetPathBrowseAttrTD) X(291, GetRangeTD) X(292, GetRowColSignedCTD) X(293, GetRowColUnsignedCTD) \
    X(294, GetScaleRangeTD) X(295, GetSelectModeTD) X(296, GetTickColorsTD) X(297, GetTypedefTypeTD) X(298, GetWizardDataTD) \
    X(299, GetColScaleInfoTD) X(300, GetExportImageTargetTD) X(301, GetExportImageTypeTD) X(302, GetGraphAnnotationListTD) \
    X(303, GetGraphCursorListTD) X(304, GetGridColorsTD) X(305, GetNewGraphCursorListTD) X(306, GetOutOfRangeActTD) \
    X(307, GetPictMouseTD) X(308, GetPropNumRepTD) X(309, GetRingFlavorEnumTD) X(310, GetScaleInfoTD) \
    X(311, GetSparseRingStrsAndValsTD) X(312, GetXScaleInfoTD) X(313, GetXYPointTD) X(314, GetYScaleInfoTD) \
    X(315, GetComboBoxStrsAndValsTD) X(316, GetDAQTagTD) X(317, GetHYXTagTD) X(318, GetIVIRefTD) X(319, GetVisaRefTD) \
    X(320, GetZScaleInfoTD) X(321, GetAbsTimePrivTD) X(322, GetSampraDeviceTagTD) X(323, GetDigitalTableTD) \
    X(324, GetPageEnabledStateTD) X(325, GetTabLayoutTD) X(326, GetTabLocationTD) X(327, GetTabSizeTD) X(328, GetWiringRuleTD) \
    X(329, GetWiringRule1DTD) X(330, GetAddMultItemsTD) X(331, GetHierarchyLineVisEnumTD) X(332, GetOldTwistyTypeTD) \
    X(333, GetPaneScrollbarVisibilityTD) X(334, GetSclPosTD) X(335, GetTopLeftTreeNodeTD) X(336, GetTwistyTypeTD) \
    X(337, GetCDGraphTypeTD) X(338, GetControls1DTD) X(339, GetDecors1DTD) X(340, GetDigNum1DTD) X(341, GetDragDataElementTD) \
    X(342, GetDragDataElement1DTD) X(343, GetGObjects1DTD) X(344, GetGraphAnnotationList80b80TD) \
    X(345, GetGraphCursorList80b80TD) X(346, GetInt16PositionTD) X(347, GetInt16SizeTD) X(348, GetInvokeNodes1DTD) \
    X(349, GetJQCopyConflictObjRef1DTD) X(350, GetJQCopyExpertObjRef1DTD) X(351, GetJQCopyItemObjRef1DTD) \
    X(352, GetJQPaneObjRef1DTD) X(353, GetJQProjectItemTypeObjRef1DTD) X(354, GetJQProviderObjRef1DTD) \
    X(355, GetJQSplitterObjRef1DTD) X(356, GetJQTargetItemObjRef1DTD) X(357, GetLocals1DTD) X(358, GetNewGraphCursorList80TD) \
    X(359, GetPage1DTD) X(360, GetPaneBackgroundModeEnumTD) X(361, GetPathBrowseAttrTD71) X(362, GetPropNodes1DTD) \
    X(363, GetRamp1DTD) X(364, GetSplitterSizingTD) X(365, GetTerminals1DTD) X(366, GetJQControlRefConstObjRefTD) \
    X(367, GetJQControlRefConstObjRef1DTD) X(368, GetX0deltaXTD) X(369, GetJQStatechartAmalGTypeTD) X(370, GetPenStateTD) \
    X(371, GetPenState1DTD) X(372, GetTimeStampClusterTD) X(373, GetUDClassLibraryRef1DTD) X(374, GetLibIconDataTD) \
    X(375, GetMemDumpCountersTD) X(376, GetVariantGTypeDataTD) X(377, GetUnitEntryGTypeDataTD) X(378, GetVoid1DArrayInterfaceTD) \
    X(379, GetTagTD) X(380, GetMemoryTypeGTypeDataTD) X(381, GetRunTestsOutputTD) X(382, GetExpressDynamicTD) \
    X(383, GetDiagrams1DTD) X(384, GetLoops1DTD) X(385, GetSimNodeNewPrivDataTD) X(388, GetJQProjectFilesViewItemObjRefTD) \
    X(389, GetJQProjectFilesViewItemObjRef1DTD) X(390, GetLoadSaveWarnHistoryTD) X(391, GetJQObjStubDDOTD) \
    X(392, GetDependCommentedOutTD) X(393, GetDependRentrantClonesTD) X(394, GetDependDynDispTD) X(395, GetLibDeploymentInfoTD) \
    X(396, GetAlignSelectionTD) X(397, GetDistributeSelectionTD) X(398, GetFPGAErrorTD) X(399, GetFPGAKQMapTD) \
    X(401, GetIOVariableModeTD) X(402, GetIOVariableDirectionTD) X(403, GetControlDisableTD) \
    X(405, GetIOVariableLocalAccessModeTD) X(406, GetGeneratedCodeProfileKQServerSettingsTD) \
    X(407, GetGeneratedCodeProfileKQServerResultTD) X(408, GetGeneratedCodeProfileResultTableEntryTD) \
    X(417, GetJQSceneObjectObjRefTD) X(418, GetJQSceneObject1DTD) X(419, GetJQSceneTextureObjRefTD) X(420, GetJQSceneBoxObjRefTD) \
    X(421, GetJQSceneConeObjRefTD) X(422, GetJQSceneCylinderObjRefTD) X(423, GetJQSceneHeightFieldObjRefTD) \
    X(424, GetJQSceneClipPlaneObjRefTD) X(425, GetJQSceneLightObjRefTD) X(426, GetJQSceneSphereObjRefTD) \
    X(427, GetJQSceneMeshObjRefTD) X(428, GetJQSceneWindowObjRefTD) X(429, GetJQSceneTextObjRefTD) \
    X(430, GetJQSceneDrawableObjRefTD) X(431, GetJQSceneGeometryObjRefTD) X(432, GetJQSceneNodeObjRefTD) \
    X(433, GetJQSceneGraphDispRefTD) X(434, GetJQSceneObjRefTD) X(435, GetSceneAttenuationTD) X(436, GetSceneBlendingBinEnumTD) \
    X(437, GetSceneBlendingSrcFunctionEnumTD) X(438, GetSceneColorModeEnumTD) X(439, GetSceneDrawModeEnumTD) \
    X(440, GetSceneDrawStyleModeEnumTD) X(441, GetSceneFaceCullingModeEnumTD) X(442, GetSceneFogEnumTD) \
    X(443, GetSceneFrontfaceModeEnumTD) X(444, GetSceneObjectBillboardModeTD) X(445, GetSceneObjectPathArrayTD) \
    X(446, GetSceneOnOffEnumTD) X(447, GetScenePlaneTD) X(448, GetSceneShadeModelEnumTD) X(449, GetSceneTextAlignmentTD) \
    X(450, GetSceneTextAxisTD) X(451, GetSceneTextHorizAlignTD) X(452, GetSceneTextVertAlignTD) \
    X(453, GetSceneTextureGeneratorModeEnumTD) X(454, GetSceneViewPortModeEnumTD) X(455, GetSceneViewPortTD) \
    X(456, GetSceneWindowStateTD) X(457, GetSceneColorTD) X(458, GetScenePointTD) X(459, GetSceneTextureApplyModeEnumTD) \
    X(460, GetSceneTextureFilterModeEnumTD) X(461, GetSceneTexturePointTD) X(462, GetSceneWrapModeEnumTD) \
    X(463, GetSceneBindingModeEnumTD) X(464, GetSceneBlendingDstFunctionEnumTD) X(465, GetSceneColor1DTD) \
    X(466, GetScenePoint1DTD) X(467, GetSceneTexturePoint1DTD) X(468, GetCameraControllerEnumTD) X(469, GetSAMPRATaskRefTD) \
    X(470, GetSAMPRAChannelRefTD) X(471, GetGenClassTagTD)

// Built-in descriptors without a number.
#define UNNUMBERED_TDS(X) \
    X(GetFPGAErrorCoreTD) X(GetFPGAKQMapCoreCallChainTD) X(GetFPGAKQMapCoreIUseUIDMapTD) X(GetFPGAKQMapCoreTD) \
    X(GetIOVariableRefTD) X(GetImpInfoTD) X(GetImpListEntryTD) X(GetImpTypeTD) X(GetJQLoopObjRefTD) X(GetPtrTD) \
    X(GetStreamRefTD) X(GetStreamStateTD) X(GetVariableObjectRefTD) X(GetVariableRefTD) X(GetWSQVariableRefTD)

// Drops the number, because a declaration needs only the accessor's name; X(3, GetiL) becomes
// "const TDR& GetiL();". GetVoidTD stands under 0, 180 and 224 and is therefore declared three
// times, which C++ allows as long as the declarations agree. For the same reason an accessor that
// another header declares too must have this return type there. Code that uses the list for
// something other than declarations, such as a switch over the numbers, passes its own macro with
// the same two parameters.
#define DECLARE_NUMBERED_TD(number, accessor) const TDR& accessor();
// A macro of its own is needed because entries without a number pass one argument, and the
// preprocessor rejects a call with the wrong count. These accessors can be reached only by name:
// GetOldTDTableEntryHack takes a number and has none for them. To give one of them a number, move
// its entry to the other list; leaving it in both would still compile, since the two declarations
// would be the same, but it would no longer belong under UNNUMBERED_TDS.
#define DECLARE_TD(accessor) const TDR& accessor();
// Each entry becomes one declaration, so adding an entry to a list also declares its accessor,
// which must then be defined somewhere. The numbers run from 0 to 471 with gaps: 166, 239, 241 to
// 243, 386, 387, 400, 404 and 409 to 416 have no entry. An entry's position in the list therefore
// isn't its number: GetAppTargOSTD follows number 165 directly but has number 167. Code that
// builds a table from the list must place entries by their number and expect empty places. Using a
// number twice goes unnoticed here, because these declarations ignore it.
NUMBERED_TDS(DECLARE_NUMBERED_TD)
UNNUMBERED_TDS(DECLARE_TD)
#undef DECLARE_NUMBERED_TD
#undef DECLARE_TD

// Returns the built-in descriptor with a number from NUMBERED_TDS. Returns the null descriptor, and reports a
// warning, for any other number.
// GetNumTDTableEntriesHack returns how many numbers clients enumerate; three numbers beyond that also have a
// descriptor.
const TDR& GetOldTDTableEntryHack(int32_t number);
// The result isn't a limit for valid numbers, so don't use it to reject a number or to size a
// table that must hold all of NUMBERED_TDS, where the highest number is 471. A loop that counts up
// from 0 also meets the gaps in the list, such as 166, for which GetOldTDTableEntryHack reports a
// warning and returns the null descriptor; the loop must skip these and go on, not take the first
// one for the end. The same descriptor can turn up more than once, as GetVoidTD does under 0, 180
// and 224, so a number can't be derived from a descriptor without ambiguity.
int32_t GetNumTDTableEntriesHack();
