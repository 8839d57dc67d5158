/*
 * Joins the live controller, the ceremony stage, the interactions and the scenes into one room,
 * and passes page and account events on to them. Loading the page starts the first bootstrap, with
 * a preloaded state if there is one. Hiding suspends the parts, and showing again or a change of
 * account bootstraps anew. `isReady` is false from hiding until the latest bootstrap has finished.
 */
import { onScopeDispose, ref, watch } from 'vue'
import { captureConsumerScope } from '@/api/service-runtime'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { useVisitor } from '@/features/account/use-visitor'
import { whileSame } from '@/lib/while-same'
import { onHide, onLoad, onShow } from '@/platform/page-host'
import { usePremiereExit } from '../exit/use-premiere-exit'
import { takePreloadedTheaterEntry } from '../hub/entry-handoffs'
import { exactStringField } from '../launch-targets'
import { resumeStageAudio } from '../live/live-adapter'
import { createPremiereLiveController } from '../live/live-controller'
import type { LiveRole } from '../live/live-session'
import { createCeremonyStageController } from './ceremony/ceremony-stage'
import { readRoomAccount } from './interactions/room-core'
import { useRoomInteractions } from './interactions/use-room-interactions'
import { useRoomScenes } from './use-room-scenes'

export type PremiereRoom = ReturnType<typeof usePremiereRoom>

const roleOf = (role: string): LiveRole | undefined => (role === 'creator' || role === 'viewer' ? role : undefined)

/** One premiere from the theater to the curtain call. It tells its parts in one order when somebody comes, goes, or changes. */
export function usePremiereRoom() {
  const isShown = ref(true)
  /** False after a return, until it is known again how far the evening is. */
  const isReady = ref(true)
  const isFromProfile = ref(false)
  const controller = createPremiereLiveController({
    requestedRole: 'viewer',
    surfaceIdPrefix: 'premiere-room',
    // `stage` is declared below and needs the controller itself, so it is read only when asked; a
    // call while the controller is being created would throw.
    canPlayMedia: () => stage.canPlayMedia.value,
  })
  const stage = createCeremonyStageController({
    readAccount: readRoomAccount,
    resume: resumeStageAudio,
    refresh: controller.refreshPresentation,
  })
  // The stage hears of each state before the controller asks whether a film may play.
  watch(controller.state, stage.reconcile, { flush: 'sync' })
  watch(stage.canPlayMedia, controller.syncPresentationPlayback)

  const interactions = useRoomInteractions(controller)
  const exit = usePremiereExit(() => controller.premiereId, captureSessionCurrency())
  const account = ref(readRoomAccount())
  const scenes = useRoomScenes({
    controller,
    stage,
    interactions,
    isShown,
    isReady,
    isSignedIn: () => account.value !== null,
  })
  // Catches a change of service scope that leaves the account as it was.
  let isSameService = whileSame(captureConsumerScope)

  // A token for the latest entry: a new object makes every earlier one stale.
  let entry = {}

  async function enterAgain(): Promise<void> {
    const own = (entry = {})
    isReady.value = false
    await controller.bootstrap()
    // If the page was hidden or entered again during the wait, the token differs and the late
    // answer must not declare the room ready. A bootstrap that throws leaves it not ready as well.
    if (own === entry) isReady.value = true
  }

  onLoad((query) => {
    const [premiereId, ticketId] = [exactStringField(query, 'premiereId'), exactStringField(query, 'ticketId')]
    const preloaded = takePreloadedTheaterEntry(premiereId, ticketId)
    // A preloaded entry counts only if the controller accepts its state; otherwise its ticket
    // isn't passed on either.
    const isPrimed = preloaded !== null && controller.primeAuthoritativeState(preloaded.liveState)
    const role = roleOf(exactStringField(query, 'role'))
    isFromProfile.value = query.fromProfile === '1'
    const visitor = { premiereId, ticketId, role, isFromProfile: isFromProfile.value }
    interactions.enter(visitor, isPrimed ? preloaded.ticket : null)
    // Comes after priming, because the reveal looks at the state to decide whether it may open.
    if (isPrimed) scenes.revealEntry()
    void controller.bootstrap({ premiereId, releaseId: exactStringField(query, 'releaseId'), role })
  })

  onShow(() => {
    // The first time comes with the page.
    if (isShown.value) return
    isShown.value = true
    stage.show()
    interactions.show()
    void enterAgain()
  })

  onHide(() => {
    // Makes a bootstrap that is still under way stale, so it can't set `isReady` on a hidden page.
    entry = {}
    isShown.value = isReady.value = false
    exit.reset()
    stage.suspend()
    interactions.hide()
    controller.suspend()
  })

  /** Guests have no place in the room: there is nothing that could be left to them. */
  function followAccount(): void {
    const next = readRoomAccount()
    // The handler serves both reading and forgetting a visitor, so it may be called when nothing
    // has changed; going on would wipe the room for the same person.
    if (next === account.value && isSameService()) return
    account.value = next
    isSameService = whileSame(captureConsumerScope)
    stage.reset()
    scenes.countdown.forget()
    interactions.changeAccount()
    exit.forgetChatOrigin()
    controller.resetAccount()
    // A hidden page only resets; `onShow` enters again later, with the new account.
    if (isShown.value) void enterAgain()
  }
  useVisitor({ read: followAccount, forget: followAccount })

  onScopeDispose(() => {
    isShown.value = isReady.value = false
    stage.dispose()
    interactions.dispose()
    controller.dispose()
  })

  return { controller, stage, interactions, exit, scenes, isShown, isReady, isFromProfile, account, enterAgain }
}
