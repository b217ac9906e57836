// The components in other folders that program units use, included in one place. Each is called through
// Component<I...>::Get(), which returns a default implementation until the start provides the real one.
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
