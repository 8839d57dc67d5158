/*
 * Derives from the controller, the stage and the interactions what the view shows: the screen, the
 * film's place, curtain, cards, notices and sound. Small computed facts are worked out first and
 * feed the late-film timer, the countdown, the transitions and the audio. The arrival that the
 * transitions report flows back into the facts that choose the screen. Apart from `theater`, which
 * is there to be filled from outside, and the curtain calls, the result is meant for reading.
 */
import { computed, shallowRef, type Ref } from 'vue'
import { pause } from '@/lib/pause'
import { whileSame } from '@/lib/while-same'
import { useOffline } from '@/platform/use-offline'
import type { PremiereLiveController } from '../live/live-controller-types'
import { isStitchedProgram } from '../live/live-session'
import type { CeremonyStageController } from './ceremony/ceremony-stage'
import { useRoomAudio } from './ceremony/use-room-audio'
import type { RoomInteractions } from './interactions/use-room-interactions'
import { filmPlaceOf, isCreatorReady, roomColorOf, roomScreenOf, roomStatusOf, type RoomFacts } from './room-view'
import { useSceneTransitions } from './transitions/scene-transitions'
import { useLateFilm } from './use-late-film'
import { useOpeningCountdown } from './use-opening-countdown'

/**
 * Twelve looks with half a second after each make 6 seconds of pauses, plus the time that the
 * requests take.
 */
const CURTAIN_LOOKS = 12
const CURTAIN_LOOK_MS = 500

interface RoomScenesOptions {
  controller: PremiereLiveController
  stage: CeremonyStageController
  interactions: RoomInteractions
  isShown: Ref<boolean>
  isReady: Ref<boolean>
  isSignedIn(): boolean
}

/** What the theater tells of who sits in it. */
export interface TheaterView {
  handleBack(): boolean
  isArriving: boolean
}

/** Which screen of the evening is on, and what lies under and over it. */
export function useRoomScenes({ controller, stage, interactions, isShown, isReady, isSignedIn }: RoomScenesOptions) {
  const { state, scene, playerSnapshot, displayPhase, mediaKind } = controller
  const isOffline = useOffline()
  // While this is null, the ticket decides: anything but a seated one, even a missing one, counts
  // as still arriving.
  const theater = shallowRef<TheaterView | null>(null)
  const ticket = interactions.admission.check.ticket

  const hasStage = computed(() => state.value.stagePresentation === true)
  const hasCeremony = computed(() => stage.active.value !== null)
  const isClipOn = computed(() => scene.value === 'live-viewer' && state.value.currentItem?.type === 'episode_clip')
  const creatorReady = computed(() => isCreatorReady(state.value, scene.value, isStitchedProgram(state.value.program)))
  const hasFirstFrame = computed(() => playerSnapshot.value.firstFrameObserved)
  const hasFailed = computed(
    () => playerSnapshot.value.state === 'failed' || playerSnapshot.value.unavailableReason !== null,
  )
  const isBuffering = computed(() => playerSnapshot.value.state === 'buffering')
  const isTapAwaited = computed(() => playerSnapshot.value.isTapAwaited)

  // One combined answer keeps the lateness timer going when the reason changes: a film that goes
  // from buffering to failed stays missing, and its 5 seconds don't start again. A film that waits
  // for a tap isn't late.
  const isFilmLate = useLateFilm(
    () =>
      isShown.value &&
      isClipOn.value &&
      !hasCeremony.value &&
      !isTapAwaited.value &&
      (!hasFirstFrame.value || isBuffering.value || hasFailed.value),
  )

  const countdown = useOpeningCountdown(controller, () => isShown.value)
  // The transitions compare these facts as JSON, so only the kind and motion of the ceremony are
  // handed over; other changes in it would set off needless decisions.
  const transitions = useSceneTransitions(
    () => ({
      isShown: isShown.value,
      scene: scene.value,
      hasStage: hasStage.value,
      ceremony: stage.active.value && { kind: stage.active.value.kind, motion: stage.active.value.motion },
      isClipOn: isClipOn.value,
      hasPicture: displayPhase.value === 'interactive' && hasFirstFrame.value && !hasFailed.value,
    }),
    () => theater.value?.isArriving ?? ticket.value?.state !== 'seated',
  )
  const audio = useRoomAudio({
    controller,
    isReady: () => isShown.value && isReady.value,
    hasCeremony: () => hasCeremony.value,
    isCreatorReady: () => creatorReady.value,
  })

  const facts = computed<RoomFacts>(() => ({
    state: state.value,
    scene: scene.value,
    hasCeremony: hasCeremony.value,
    isHeld: transitions.arrival.value !== null,
    isSignedIn: isSignedIn(),
    isOffline: isOffline.value,
    hasFilm: mediaKind.value === 'video',
    canPlayMedia: stage.canPlayMedia.value,
  }))

  return {
    theater,
    isOffline,
    hasStage,
    isClipOn,
    isFilmLate,
    isTapAwaited,
    creatorReady,
    countdown,
    audio,
    curtain: transitions.curtain,
    /** One word at a time: who has just sat down is told that it begins. */
    card: computed(() => {
      // The card's own timer runs on while it is covered, so a card may be over before the curtain
      // has gone.
      const isBusy = hasCeremony.value || transitions.curtain.value || transitions.arrival.value
      return isBusy ? '' : transitions.card.value
    }),
    arrival: transitions.arrival,
    revealEntry(): void {
      const { serverState, currentItem } = state.value
      // With a clip on, the curtain waits for the picture. A reveal here would clear that wait and
      // open too early.
      if (serverState === 'live' && currentItem?.type !== 'episode_clip') transitions.revealEntry()
    },
    screen: computed(() => roomScreenOf(facts.value)),
    status: computed(() => roomStatusOf(facts.value)),
    film: computed(() => filmPlaceOf(facts.value)),
    color: computed(() => roomColorOf(scene.value, hasStage.value, creatorReady.value)),
    /** The thanks are a part of the film. */
    hasCurtainFilm: computed(() => {
      const { program } = state.value
      // Needs both: a stitched program, and a curtain voice among its items.
      return isStitchedProgram(program) && program.some(({ type }) => type === 'curtain_voice')
    }),
    /** The credits are over here; the server may need a moment. */
    async awaitCurtain(): Promise<void> {
      // Gives up as soon as the scene moves on or the room stops being ready, so no requests go
      // out for a curtain that has already come or a page that is hidden.
      const isCurrent = whileSame(
        () => isReady.value,
        () => scene.value,
      )
      // The check comes before each look, so a change during the pause prevents the next request,
      // while one already sent is still awaited.
      for (let look = 0; look < CURTAIN_LOOKS && isCurrent(); look += 1) {
        await controller.refreshPresentation()
        await pause(CURTAIN_LOOK_MS)
      }
    },
    title: computed(() => ticket.value?.dramaTitle || state.value.screening?.title || ''),
    creatorName: computed(() => {
      const { openingCopy, currentItem } = state.value
      // An empty name falls through like a missing one, down to the general word.
      return openingCopy?.creatorDisplayName || currentItem?.ceremonyContent?.creatorDisplayName || '主创'
    }),
    /** What the live screen says about a film that can't be seen. */
    playbackFeedback: computed(() => {
      // Null means that nothing needs saying here, because the curtain, the ceremony or the
      // request for a tap already has the screen.
      if (!isClipOn.value || transitions.curtain.value || hasCeremony.value || isTapAwaited.value) return null
      // Failure goes first: a film that broke after its first frame is reported as failed, not as
      // loading.
      if (hasFailed.value) return 'failed'
      return hasFirstFrame.value && !isBuffering.value ? null : 'loading'
    }),
  }
}
