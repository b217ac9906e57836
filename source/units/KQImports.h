// What program units ask of components in other folders, in one place. Each is called through Component<I...>::Get(),
// and answers for itself until the start has provided it.
#pragma once
#include "context/ContextImports.h"
#include "headless/interfaces/IAppServerExec.h"
#include "headless/interfaces/IEditor.h"
#include "headless/interfaces/IFrontPanelExec.h"
#include "headless/interfaces/IGeneratedCodeProfiler.h"
#include "headless/interfaces/IJQArchive.h"
#include "headless/interfaces/IKQDataLog.h"
#include "headless/interfaces/IProbeRuntime.h"
#include "headless/interfaces/IRTProtocol.h"
#include "headless/interfaces/IRemotePanel.h"
#include "headless/interfaces/IUDClass.h"
#include "linker/LinkerImports.h"
