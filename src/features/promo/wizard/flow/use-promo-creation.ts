import { onScopeDispose } from 'vue'
import { onBackRequest, onHide, onLoad, onShow, onUnload } from '@/platform/page-host'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'
import { createAssetFacts } from './asset-facts'
import { createFlowForm } from './asset-form'
import { createAssetSide } from './asset-side'
import { createFlowBack } from './back'
import { createFlowExit } from './exit'
import { isForbidden } from './failures'
import { createFlowCore } from './flow-core'
import type { FlowParts } from './flow-parts'
import { NO_PERSONS } from './flow-persons'
import { joinDisplays, joinNavigation, joinObjects } from './join-assets'
import { joinPolling } from './join-polling'
import { joinProduction, joinReading } from './join-production'
import { joinVideo } from './join-video'
import { createFlowLifecycle } from './lifecycle'
import { readOpening } from './opening'
import { createProductionSteps } from './production-steps'
import { followFlow } from './reactions'
import { createFlowScreen } from './flow-screen'
import { createFlowSheets } from './sheets'

/** All parts of the wizard, joined. Those that begin to work at once come last. */
function joinFlow(): FlowParts {
  const parts = { core: createFlowCore(), opening: readOpening({}), sheets: createFlowSheets() } as FlowParts
  const { flow } = parts.core
  parts.lifecycle = createFlowLifecycle(parts)
  parts.noteFailure = (error) => {
    if (isForbidden(error)) void parts.recovery.noteDenied(error)
    else if (!flow.isPresented) flow.loadError = toPromoWorkbenchError(error).message
  }
  joinProduction(parts)
  joinVideo(parts)
  joinReading(parts)
  joinDisplays(parts)
  parts.facts = createAssetFacts(parts)
  parts.assets = createAssetSide(parts)
  parts.steps = createProductionSteps(parts)
  parts.exit = createFlowExit(parts)
  parts.form = createFlowForm(parts)
  joinPolling(parts)
  joinNavigation(parts)
  parts.persons = NO_PERSONS
  joinObjects(parts)
  followFlow(parts)
  return parts
}

/** The page on which a story becomes a promo video. Call it in the page's setup. */
export function usePromoCreation() {
  const parts = joinFlow()
  const { load, show, hide, reset } = parts.lifecycle
  const back = createFlowBack(parts)

  onLoad(load)
  onShow(show)
  onHide(hide)
  onUnload(reset)
  onScopeDispose(reset)
  onBackRequest((origin) => {
    if (origin === 'code') return false
    back()
    return true
  })
  return { parts, back, view: createFlowScreen(parts) }
}
