/*
 * Puts a phone's shell together from posed modules and hangs it on `window.tavloShell`, unless a
 * given shell is found, which is then used instead. One pose object, read from the address and
 * overlaid with what a test has set, is shared by most modules and published as
 * `window.posedPhone`. The shell is in place at once, while slower preparations run on behind its
 * `ready` promise.
 */
import type { TavloShell } from '@/platform/shell'
import { poseAppStore } from './posed-phone/app-store'
import { poseBrightness } from './posed-phone/brightness'
import { poseCodeScanner } from './posed-phone/code-scanner'
import { poseCommentInput } from './posed-phone/comment-input'
import { poseFiles, poseNativeFiles, removeTemporaryFiles } from './posed-phone/files'
import { poseKeyboard } from './posed-phone/keyboard'
import { poseLinks } from './posed-phone/links'
import { startMediaWorker } from './posed-phone/media-host'
import { poseRecorders } from './posed-phone/microphone/recorders'
import { loadRecordings } from './posed-phone/microphone/streaming-recorder'
import { poseResourceCache } from './posed-phone/resource-cache'
import { posePermissions } from './posed-phone/permissions'
import { poseSurroundings, type PosedSurroundings } from './posed-phone/network'
import { poseOrientation } from './posed-phone/orientation'
import { addressForPose, poseFromQuery, type Pose } from './posed-phone/pose'
import { createSecureStore, poseSecureSession, signInAs } from './posed-phone/secure-store'
import { poseDocuments, posePictures } from './posed-phone/pictures'
import { poseReaderAudio, type PosedReaderAudio } from './posed-phone/reader-audio'
import { poseScreenAwake } from './posed-phone/screen-awake'
import { poseShare } from './posed-phone/share'
import { defineSampleAd } from './posed-phone/sample-ad'
import { drawStage } from './posed-phone/stage'
import { poseStatusBar } from './posed-phone/status-bar'
import { poseSwipeBack } from './posed-phone/swipe-back'
import { refuseNotes } from './posed-phone/storage'
import { describeSystem } from './posed-phone/system'
import { poseVoiceSamples } from './posed-phone/voice-samples'
import { poseUpdates } from './posed-phone/updates'
import { poseWallets } from './posed-phone/wallets'
import { findGivenShell, poseWindows } from './posed-phone/windows'

/**
 * What tests say to the phone. The device is read anew on every call, so it can change while the app runs; a test that
 * sets `window.posedPhone` before the page loads decides over the address.
 */
export interface PosedPhone extends Pose {
  /**
   * These are actions, while the fields taken over from `Pose` are settings. Both live on one
   * object, so a test needs a single handle.
   */
  openLink(link: string): void
  openKeyboard(height?: number): void
  closeKeyboard(): void
  setNetwork: PosedSurroundings['setNetwork']
  warnOfMemory: PosedSurroundings['warnOfMemory']
  readerVoice: PosedReaderAudio
}

declare global {
  interface Window {
    /**
     * Before the app starts a test may set just a few fields; `posePhone` fills in the others.
     */
    posedPhone?: Partial<PosedPhone>
  }
}

/** Plays the phone around the app in a browser, through the same door that a real phone's shell uses. */
function posePhone(): void {
  // The address is rewritten first, because the query below is read from the result.
  history.replaceState(history.state, '', addressForPose(location))
  const query = new URLSearchParams(location.search)
  const pose: Pose = Object.assign(poseFromQuery(query), window.posedPhone)
  refuseNotes(pose)
  const stage = drawStage(pose)
  const links = poseLinks(location, history.state)
  const keyboard = poseKeyboard(pose, stage)
  const surroundings = poseSurroundings()
  const secureStore = createSecureStore()
  const readerAudio = poseReaderAudio(pose)
  // Browsers offer the cache storage that holds the kept files only in a secure context. Elsewhere
  // the modules for files, recorders and voice samples are left out.
  const canKeepFiles = window.isSecureContext

  // `Object.assign` returns the pose itself, not a copy. A test that changes `window.posedPhone`
  // therefore changes the object that the modules hold.
  window.posedPhone = Object.assign(pose, {
    openLink: links.open,
    openKeyboard: keyboard.open,
    closeKeyboard: keyboard.close,
    setNetwork: surroundings.setNetwork,
    warnOfMemory: surroundings.warnOfMemory,
    readerVoice: readerAudio.controls,
  })
  // Which modules exist is decided once, here: changing `system` or setting something to `missing`
  // later neither adds nor removes one. Behaviour inside a module can still follow the pose.
  // Spreading `false` adds nothing, which is how whole groups are skipped. `poseWindows` gets a
  // function instead of the modules, because `shell` can't be read until this object is finished.
  const shell: TavloShell = {
    ready: prepare([
      startMediaWorker(),
      canKeepFiles ? removeTemporaryFiles() : undefined,
      canKeepFiles ? loadRecordings() : undefined,
      query.has('as') ? signInAs(query.get('as') ?? '', secureStore, pose.system) : undefined,
    ]),
    modules: {
      system: { read: () => describeSystem(pose) },
      swipeBack: pose.system === 'ios' ? poseSwipeBack() : undefined,
      splash: { close: stage.closeSplash },
      links: links.module,
      statusBar: poseStatusBar(stage),
      keyboard: keyboard.module,
      network: surroundings.network,
      memory: surroundings.memory,
      orientation: pose.turning === 'missing' ? undefined : poseOrientation(pose, stage),
      screenAwake: poseScreenAwake(),
      screenBrightness: pose.brightness === 'missing' ? undefined : poseBrightness(pose, stage),
      privacy: pose.system === 'android' ? { hasAgreed: () => pose.hasAgreedToPrivacyPolicy } : undefined,
      files: canKeepFiles ? poseFiles(pose) : undefined,
      nativeFiles: canKeepFiles ? poseNativeFiles(pose) : undefined,
      resourceCache: poseResourceCache(pose),
      permissions: posePermissions(pose),
      pictures: posePictures(pose),
      documents: pose.documents === 'missing' ? undefined : poseDocuments(),
      codeScanner: poseCodeScanner(pose),
      share: poseShare(pose),
      wallets: poseWallets(pose),
      updates: pose.system === 'ios' ? undefined : poseUpdates(pose),
      appStore: pose.system === 'ios' ? poseAppStore(pose) : undefined,
      lumoPremiereCeremonyNative:
        pose.readerAudio === 'missing'
          ? undefined
          : { ...readerAudio.module, ...(canKeepFiles && poseVoiceSamples(poseNativeFiles(pose))) },
      ...(canKeepFiles && poseRecorders(pose)),
      lumoHomeCommentInput: pose.hasCommentInput ? poseCommentInput() : undefined,
      ...(pose.system === 'android' && poseWindows(() => shell.modules)),
      'lumo-ad-runtime': pose.system === 'android' ? { prepare: () => void (pose.isAdRuntimeWarm = true) } : undefined,
      viewDelivery: { delayMs: pose.viewDelayMs },
      'lumo-secure-session': poseSecureSession(secureStore, pose),
    },
  }
  window.tavloShell = shell
}

/** The app starts even when something around it doesn't. */
async function prepare(steps: Array<Promise<void> | undefined>): Promise<void> {
  // The steps are already running side by side when they arrive here, and one that is undefined
  // counts as done. A failure only leaves a warning, so `ready` is never rejected, but a step that
  // never settles would hold it up.
  for (const outcome of await Promise.allSettled(steps.map(async (step) => step))) {
    if (outcome.status === 'rejected') console.warn('The posed phone is not complete', outcome.reason)
  }
}

/**
 * With a given shell no second phone is posed. The sample ad asks the parent window for its pose
 * through a function, so it sees the pose of that moment.
 */
const givenShell = findGivenShell()
if (givenShell) {
  window.tavloShell = givenShell
  defineSampleAd(() => window.parent.posedPhone)
} else posePhone()
