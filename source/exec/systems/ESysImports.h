// The components that execution calls and that lie in higher folders, each as Component<Interface>::Get(). Lower
// folders are called directly.
#pragma once
#include "exec/interfaces/IJQManager.h"
#include "components/IAppServerExec.h"
#include "components/IEditor.h"
#include "components/IFrontPanelExec.h"
#include "components/IJQMain.h"
#include "components/IKQDataLog.h"
#include "components/IProbeRuntime.h"
#include "components/IRTProtocol.h"
#include "components/IRemotePanel.h"
