// What program units ask of components in other folders, in one place. Each is called through Component<I...>::Get(),
// and answers for itself until the start has provided it.
#pragma once
#include "context/ContextImports.h"
#include "components/IAppServerExec.h"
#include "components/IEditor.h"
#include "components/IFrontPanelExec.h"
#include "components/IGeneratedCodeProfiler.h"
#include "components/IJQArchive.h"
#include "components/IKQDataLog.h"
#include "components/IProbeRuntime.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
#include "components/IUDClass.h"
#include "linker/LinkerImports.h"
