import { computed, shallowRef } from 'vue'
import { whileSame } from '@/lib/while-same'
import { wakeAudioPlayer } from '@/platform/audio-player'
import type { StageAudio } from '../../live/live-decode'
import type { LiveSessionState } from '../../live/live-session'
import { createCeremonyAudioPlayer, type CeremonyAudioOptions, type CeremonyAudioSnapshot } from './ceremony-audio'
import { CEREMONY_MOTIONS, CEREMONY_PHASE_DURATIONS_MS, type CeremonyMotion } from './ceremony-phases'
import { createCeremonyRecord, type HeldCeremony } from './ceremony-record'
import { hasCeremonies, isMissed, isOver } from './told-speeches'

/** How often in a row a speech that has failed is asked for by itself. */
const MOST_TRIES = 5

export interface ActiveCeremony extends HeldCeremony {
  /** The speech is asked for again, or that went wrong. */
  readonly restoring: boolean
  readonly restoreFailed: boolean
}

export interface CeremonyStageOptions {
  /** Stands for who is signed in, and where; null for nobody. */
  readAccount(): string | null
  resume(premiereId: string, token: string): Promise<StageAudio & { audioUrl: string }>
  /** Reads the live state anew; `reconcile` has got it when this is done. */
  refresh(): Promise<void>
  createContext?: CeremonyAudioOptions['createContext']
}

export type CeremonyStageController = ReturnType<typeof createCeremonyStageController>

/** Holds the author's speeches. After a look at another page they go on where they were, and nothing is heard twice. */
export function createCeremonyStageController({ readAccount, resume, refresh, createContext }: CeremonyStageOptions) {
  const record = createCeremonyRecord()
  const player = createCeremonyAudioPlayer({ createContext })
  const audioState = shallowRef(player.getSnapshot())
  const trouble = shallowRef<'restoring' | 'failed' | null>(null)
  /** Since something of the speech was heard. */
  const tries = shallowRef(0)
  let state: LiveSessionState | null = null
  let isShown = true
  /** Somebody has come back, and nothing new was read since. */
  let isStale = false
  /** Each phase has a run of its own; what an earlier one has begun doesn't count any more. */
  let run = {}
  let isRunning = false
  let timer: ReturnType<typeof setTimeout> | undefined

  const active = computed<ActiveCeremony | null>(() => {
    const { value: held } = record.held
    // While it is tried by itself, the ways on stay where they are.
    const restoreFailed = trouble.value === 'failed' || tries.value > 1
    return held && { ...held, restoring: trouble.value === 'restoring', restoreFailed }
  })

  function halt(): void {
    run = {}
    isRunning = false
    trouble.value = null
    clearTimeout(timer)
    player.stop()
  }

  function reset(): void {
    halt()
    tries.value = 0
    record.reset()
  }

  function reconcile(next: LiveSessionState): void {
    const isOld = next.serverNow === state?.serverNow
    state = next
    const account = readAccount()
    if (!account) return reset()
    if (!isShown || !next.connected || (isStale && isOld)) return
    if (!hasCeremonies(next)) return reset()
    record.read(next, account, isStale)
    isStale = false
    play()
    // The connection works: whatever has failed may work now, too.
    if (!isOld) recover()
  }

  /** Nobody stays outside for a speech that can't be heard: it is asked for again, and left out once the film is on. */
  function recover(): void {
    const { value: ceremony } = record.held
    const hasFailed = trouble.value === 'failed' || audioState.value.status === 'unavailable'
    if (!state || ceremony?.motion !== 'speech' || !hasFailed) return
    const hasSound = record.receipt() !== null || record.address() !== null
    // At first its address may only have been too old.
    const mayTry = hasSound && tries.value < (isMissed(ceremony, state) ? 1 : MOST_TRIES)
    if (mayTry) {
      tries.value += 1
      void askAgain()
    } else if (isOver(ceremony, state)) {
      // Nothing follows the thanks: words without a sound are read as long as somebody likes.
      if (hasSound || state.serverState !== 'ended') goOn('complete')
    }
  }

  function play(): void {
    const { value: ceremony } = record.held
    if (!ceremony || !state || isRunning || trouble.value) return
    const { kind, motion, positionSeconds } = ceremony
    if (motion === 'complete') return
    const audioUrl = record.address()
    if (motion === 'speech' && !audioUrl && record.receipt()) return void askAgain()
    isRunning = true
    if (motion !== 'speech') timer = setTimeout(advance, CEREMONY_PHASE_DURATIONS_MS[kind][motion])
    else {
      const { premiereId } = state
      void player.play({ premiereId, outputKind: kind, audioUrl, startAtSeconds: positionSeconds })
    }
  }

  function hear(heard: CeremonyAudioSnapshot): void {
    audioState.value = heard
    const { value: ceremony } = record.held
    if (ceremony?.motion !== 'speech' || heard.outputKind !== ceremony.kind) return
    const { positionSeconds } = ceremony
    const hasNewSecond = positionSeconds === 0 || Math.floor(heard.positionSeconds) > Math.floor(positionSeconds)
    if (hasNewSecond || heard.status === 'unavailable') noteHeard()
    if (heard.status === 'ended') advance()
    // Its address may be too old. Later tries wait until the server was heard.
    if (heard.status === 'unavailable' && tries.value === 0) recover()
  }

  function noteHeard(): void {
    const { outputKind, positionSeconds } = audioState.value
    const { value: ceremony } = record.held
    // A player that has just begun may still be at 0.
    const isFurther = outputKind === ceremony?.kind && positionSeconds > (ceremony?.positionSeconds ?? 0)
    if (ceremony?.motion !== 'speech' || !isFurther) return
    tries.value = 0
    record.reach({ positionSeconds })
  }

  function advance(): void {
    const { value: ceremony } = record.held
    if (ceremony) goOn(CEREMONY_MOTIONS[CEREMONY_MOTIONS.indexOf(ceremony.motion) + 1] ?? 'complete')
  }

  function goOn(motion: CeremonyMotion): void {
    halt()
    tries.value = 0
    if (motion === 'complete') record.complete()
    else record.reach({ motion })
    play()
  }

  /** Gets a new address for a speech whose own has expired, or has led to nothing. */
  async function askAgain(isRetry = false): Promise<void> {
    halt()
    trouble.value = 'restoring'
    const isCurrent = whileSame(() => run, readAccount)
    if (isRetry) await refresh()
    if (!isCurrent() || !state) return
    const token = record.receipt()
    const found = token ? await resume(state.premiereId, token).catch(() => null) : null
    if (!isCurrent()) return
    if (found) record.replaceStage(found)
    trouble.value = record.address() ? null : 'failed'
    play()
  }

  player.subscribe(hear)

  return {
    active,
    audioState,
    /** A film and a speech are never heard together. The film begins while the author leaves the stage. */
    canPlayMedia: computed(() => {
      const { kind, motion } = record.held.value ?? {}
      return !kind || (kind === 'opening' && motion === 'outro')
    }),
    /** To be called with every live state, before anybody asks whether a film may play. */
    reconcile,
    retry(): void {
      if (active.value?.motion !== 'speech') return
      wakeAudioPlayer()
      tries.value = 0
      if (!active.value.restoring) void askAgain(true)
    },
    /** Goes on without what is left of the speech. */
    continueWithText: advance,
    suspend(): void {
      noteHeard()
      halt()
      isShown = false
      isStale = true
    },
    /** The next live state that is new goes on. */
    show: () => void (isShown = true),
    reset,
    dispose(): void {
      reset()
      player.destroy()
    },
  }
}
