// Components that the execution code calls but that lie in higher folders. Get them by
// Component<Interface>::Get(). Code in lower folders is called directly.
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
