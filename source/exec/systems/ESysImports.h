// The components that execution calls and that lie in higher folders, each as Component<Interface>::Get(). Lower
// folders are called directly.
#pragma once
#include "exec/interfaces/IJQManager.h"
#include "headless/interfaces/IAppServerExec.h"
#include "headless/interfaces/IEditor.h"
#include "headless/interfaces/IFrontPanelExec.h"
#include "headless/interfaces/IJQMain.h"
#include "headless/interfaces/IKQDataLog.h"
#include "headless/interfaces/IProbeRuntime.h"
#include "headless/interfaces/IRTProtocol.h"
#include "headless/interfaces/IRemotePanel.h"
