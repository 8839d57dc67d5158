/*
 * Builds the whole promo wizard for one page and ties it to that page's life. The parts share one
 * object that is filled step by step, so the order in which they are joined matters. The page's
 * load, show, hide and unload events drive the lifecycle part, and back requests go to the back
 * part. The page receives the parts along with a view and a stage made from them.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { useImagePicker } from '@/features/images/use-image-picker'
import { onBackRequest, onHide, onLoad, onShow, onUnload } from '@/platform/page-host'
import { isAccessDenied, toPromoWorkbenchError } from '../../workbench/workbench-error'
import { readPromoPhotoForUpload } from '../photos/read-promo-photo'
import { createAssetFacts } from './asset-facts'
import { createFlowForm, type PreparePhoto } from './asset-form'
import { createAssetSide } from './asset-side'
import { createFlowBack } from './back'
import { createFlowExit } from './exit'
import { createFlowCore } from './flow-core'
import type { FlowParts } from './flow-parts'
import { createFormSubmission } from './form-submission'
import { joinDisplays, joinInspection, joinNavigation, joinObjects } from './join-assets'
import { joinPersons } from './join-persons'
import { joinPolling } from './join-polling'
import { joinProduction, joinReading } from './join-production'
import { joinVideo } from './join-video'
import { createFlowLifecycle } from './lifecycle'
import { readOpening } from './opening'
import { createPersonRuns } from './person-runs'
import { createPictures } from './picture-viewer'
import { createProductionSteps } from './production-steps'
import { followFlow } from './reactions'
import { createRegeneration } from './regeneration'
import { createFlowScreen } from './flow-screen'
import { createFlowSheets } from './sheets'
import { createStageView } from './stage-view'

/** All parts of the wizard, joined. Those that begin to work at once come last. */
function joinFlow(preparePhoto: PreparePhoto): FlowParts {
  // The cast hides that the object is still empty. A part may use another one while it is being
  // created only if that one was assigned further up; anything later must be read from parts
  // inside a callback.
  const parts = {} as FlowParts
  parts.core = createFlowCore()
  parts.opening = readOpening({})
  parts.sheets = createFlowSheets()
  parts.picker = useImagePicker()
  parts.pictures = createPictures()
  const { flow } = parts.core
  parts.lifecycle = createFlowLifecycle(parts)
  // Set before the joins, so that they can take it from parts. It reads parts.recovery only when a
  // failure arrives. A denied access goes to the recovery whether or not the flow is presented.
  // Any other failure becomes the load error only while nothing is presented yet; afterwards it
  // changes nothing here.
  parts.noteFailure = (error) => {
    if (isAccessDenied(error)) void parts.recovery.noteDenied(error)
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
  parts.personRuns = createPersonRuns(parts)
  joinPolling(parts)
  joinNavigation(parts)
  joinPersons(parts)
  joinObjects(parts)
  joinInspection(parts)
  parts.submission = createFormSubmission(parts, preparePhoto)
  parts.regeneration = createRegeneration(parts)
  followFlow(parts)
  return parts
}

/** Checks photos in the page's view, and makes them smaller. */
interface PhotoHost {
  prepare(source: string): Promise<string | null>
}

export type PromoCreation = ReturnType<typeof usePromoCreation>

/** The page on which a story becomes a promo video. Call it in the page's setup. */
export function usePromoCreation() {
  const photoHost = shallowRef<PhotoHost | null>(null)
  // The host is looked up when a photo is read, not when the wizard is joined, so it may be noted
  // later than setup. As long as there is none, preparing yields null.
  const parts = joinFlow((path) =>
    readPromoPhotoForUpload(path, async (source) => photoHost.value?.prepare(source) ?? null),
  )
  const { load, show, hide, reset } = parts.lifecycle
  const back = createFlowBack(parts)

  onLoad(load)
  onShow(show)
  onHide(hide)
  onUnload(reset)
  // The same reset also runs on unload. Both can happen for one page, so reset must bear being
  // called twice.
  onScopeDispose(reset)
  onBackRequest((origin) => {
    // A request that comes from code is answered with false and never reaches back(). Every other
    // origin is answered with true, whatever back() did.
    if (origin === 'code') return false
    back()
    return true
  })
  const view = createFlowScreen(parts)
  // Passing null takes the host away again. The type is not checked here, so the caller must hand
  // over something that has prepare().
  const notePhotoHost = (host: unknown): void => void (photoHost.value = host as PhotoHost | null)
  return { parts, back, notePhotoHost, view, stage: createStageView(parts, () => view.objects?.text ?? '') }
}
