/*
 * Decides from the live state which sound the room should play, hands that to one audio player,
 * and derives from the player's snapshots what the page shows. Control runs one way: state and
 * scene give an output, a change of output or premiere starts or stops the player, and its
 * snapshots come back through a shallow ref. The author's words are uncovered from the same
 * snapshots, in step with the voice or by a timer. Player and timer both end with the effect scope
 * that the composable was called in.
 */
import { computed, onScopeDispose, ref, shallowRef, watch } from 'vue'
import type { PremiereLiveController } from '../../live/live-controller-types'
import { isStitchedProgram } from '../../live/live-session'
import {
  ceremonyAudioPercent,
  createCeremonyAudioPlayer,
  type CeremonyAudioOptions,
  type CeremonyOutput,
} from './ceremony-audio'
import { fetchCeremonyAudioUrl } from './ceremony-audio-source'

const CHARACTER_MS = 180

interface RoomAudioOptions {
  controller: Pick<PremiereLiveController, 'state' | 'scene' | 'mediaKind' | 'readCreditsOffsetSeconds'>
  /** Somebody is there, and what is known of the evening is new. */
  isReady(): boolean
  hasCeremony(): boolean
  isCreatorReady(): boolean
  createContext?: CeremonyAudioOptions['createContext']
}

/** What is heard beside films and speeches: the author's words before the film, the credits' music, the thanks. */
export function useRoomAudio(options: RoomAudioOptions) {
  const { controller, isReady, hasCeremony, isCreatorReady, createContext } = options
  const { state, scene, mediaKind } = controller
  const player = createCeremonyAudioPlayer({ resolveAudioUrl: fetchCeremonyAudioUrl, createContext })
  const heard = shallowRef(player.getSnapshot())
  player.subscribe((snapshot) => (heard.value = snapshot))

  // The order of the checks matters. A stage presentation is settled first, so there only the
  // credits can sound, and only with an audio address and no ceremony going on. Otherwise the
  // author's opening goes before whatever the scene would bring.
  const output = computed<CeremonyOutput | null>(() => {
    const { stagePresentation, stage, program } = state.value
    if (!isReady()) return null
    if (stagePresentation) return scene.value === 'credits' && !hasCeremony() && stage?.audioUrl ? 'credits' : null
    if (isCreatorReady()) return 'opening'
    // The film brings its own sound.
    const hasSound = isStitchedProgram(program) && (scene.value === 'curtain' || mediaKind.value === 'video')
    if (hasSound || (scene.value !== 'credits' && scene.value !== 'curtain')) return null
    return scene.value
  })

  function play([premiereId, outputKind]: [string, CeremonyOutput | null]): void {
    const { stagePresentation, stage } = state.value
    if (!premiereId || !outputKind) return player.stop()
    const ofStage = { audioUrl: stage?.audioUrl ?? null, startAtSeconds: controller.readCreditsOffsetSeconds() }
    // Without a stage presentation the spread adds nothing, and the player gets just the premiere
    // and the kind of output.
    void player.play({ premiereId, outputKind, ...(stagePresentation && ofStage) })
  }
  // Each by itself: a new state that changes neither of them doesn't begin the sound anew.
  watch([() => state.value.premiereId, output], play, { immediate: true })
  onScopeDispose(player.destroy)

  // Both are needed: the snapshot may still be of the opening when the creator's part is already
  // over.
  const isOpening = computed(() => heard.value.outputKind === 'opening' && isCreatorReady())
  const readPercent = useWordsReveal({
    length: () => Array.from(state.value.openingCopy?.creatorWords ?? '').length,
    percent: () => ceremonyAudioPercent(heard.value),
    pace: () => {
      const { status, durationSeconds } = heard.value
      if (!isOpening.value) return 'still'
      if (status === 'ended') return 'all'
      if (status === 'playing' && durationSeconds > 0) return 'voice'
      return status === 'playing' || status === 'unavailable' ? 'clock' : 'still'
    },
  })

  return {
    percent: computed(() => ceremonyAudioPercent(heard.value)),
    durationSeconds: computed(() => heard.value.durationSeconds),
    isPlaying: computed(() => heard.value.status === 'playing'),
    /** How much of the author's words is to be read, in percent. */
    readPercent,
    openingStatus: computed(() => (isOpening.value ? OPENING_STATUS[heard.value.status] : undefined) ?? ''),
    /** The author's words come without their voice. */
    isOpeningSilent: computed(() => isOpening.value && heard.value.status === 'unavailable'),
    isMusicPlaying: computed(() => heard.value.outputKind === 'credits' && heard.value.status === 'playing'),
    curtainVoice: computed(() => {
      const { outputKind, status } = heard.value
      const isVoice = outputKind === 'curtain' && status !== 'unavailable' && status !== 'idle'
      const voiceState = status === 'playing' || status === 'ended' ? status : ('loading' as const)
      return { mode: isVoice ? ('voice' as const) : ('text' as const), voiceState }
    }),
  }
}

/**
 * A status without an entry, such as 'ended', gives an empty text.
 */
const OPENING_STATUS: Partial<Record<string, string>> = {
  loading: '正在准备作者的话语音…',
  playing: '作者的话语音播放中',
  unavailable: '语音暂不可用，正在展示作者的话',
}

interface Reading {
  length(): number
  percent(): number
  /** Words come with the voice, or one after the other where it can't be followed. */
  pace(): 'still' | 'voice' | 'clock' | 'all'
}

/**
 * Counts the characters to be shown and returns them as a percentage. The count outlives a change
 * from voice to clock, so a voice that breaks off lets the words go on from where they were.
 */
function useWordsReveal({ length, percent, pace }: Reading) {
  const shown = ref(0)
  let timer: ReturnType<typeof setInterval> | undefined
  watch(
    () => [pace(), percent(), length()] as const,
    ([now, heardPercent, all], before) => {
      if (now === 'all') shown.value = all
      // Rounded up, so a begun character is already there: 33 percent of 50 characters is 16.5 and
      // shows 17.
      if (now === 'voice') shown.value = Math.min(all, Math.ceil((all * heardPercent) / 100))
      // Everything below is for a change of pace only. Without this return each new percentage or
      // length would clear the timer and begin its wait again.
      if (now === before?.[0]) return
      clearInterval(timer)
      if (now === 'still') shown.value = 0
      // At 180 ms a character, 50 characters take nine seconds. The length is read anew on each
      // tick, so the count stops at the present end of the text.
      if (now === 'clock') timer = setInterval(() => (shown.value = Math.min(length(), shown.value + 1)), CHARACTER_MS)
    },
    { immediate: true },
  )
  onScopeDispose(() => clearInterval(timer))
  // The 1 keeps an empty text from dividing by zero, and the cap holds when the text has become
  // shorter than the count.
  return computed(() => Math.min(100, (shown.value / Math.max(1, length())) * 100))
}
