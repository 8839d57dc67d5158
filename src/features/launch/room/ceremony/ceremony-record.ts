import { computed, shallowRef } from 'vue'
import { sameCanonical } from '@/lib/canonical'
import type { LiveStage } from '../../live/live-decode'
import type { LiveSessionState, StageAdmission } from '../../live/live-session'
import { CEREMONY_KINDS, type CeremonyKind } from './ceremony-phases'
import { readStageProgress, writeStageProgress, type CeremonyProgress, type StageProgress } from './stage-progress'
import { isMissed, isPast, speechReceiptOf, speechesIn } from './told-speeches'

/** The ceremony that has the room, and how far it is. */
export interface HeldCeremony extends CeremonyProgress {
  /** What the server has told of the speech; null until it was asked for again. */
  readonly stage: LiveStage | null
}

const NOT_BEGUN = { motion: 'intro', positionSeconds: 0, expiresAt: null, token: null } as const

/** What the server has told of the speeches of an evening, how far each was heard, and which one is due. */
export function createCeremonyRecord() {
  /** Speeches that weren't held to their end yet. */
  const told = shallowRef<Readonly<Partial<Record<CeremonyKind, StageAdmission>>>>({})
  const progress = shallowRef<StageProgress>({})
  const heldKind = shallowRef<CeremonyKind | null>(null)
  let state: LiveSessionState | null = null
  let scope = ''

  const held = computed<HeldCeremony | null>(() => {
    const reached = heldKind.value && progress.value[heldKind.value]
    if (!reached) return null
    const speech = told.value[reached.kind]
    return { ...reached, stage: speech?.itemId === reached.itemId ? speech.stage : null }
  })

  function reset(): void {
    scope = ''
    told.value = {}
    progress.value = {}
    heldKind.value = null
  }

  function note(next: CeremonyProgress): void {
    if (sameCanonical(progress.value[next.kind], next)) return
    progress.value = { ...progress.value, [next.kind]: next }
    writeStageProgress(scope, progress.value)
  }

  /** Notes how far the ceremony is that has the room. */
  function reach(changes: Partial<Pick<CeremonyProgress, 'motion' | 'positionSeconds'>>): void {
    const reached = heldKind.value && progress.value[heldKind.value]
    if (reached) note({ ...reached, ...changes })
  }

  function learn(speech: StageAdmission): void {
    const { kind, itemId, stage } = speech
    const reached = progress.value[kind]
    const isKnown = reached?.itemId === itemId
    if (isKnown && reached.motion === 'complete') return
    const before = told.value[kind]
    if (before?.itemId === itemId && before.stage.audioUrl && !stage.audioUrl) return
    told.value = { ...told.value, [kind]: speech }
    if (isKnown && stage.resumeToken) note({ ...reached, ...speechReceiptOf(stage) })
  }

  const hasReceipt = ({ token, expiresAt }: CeremonyProgress): boolean =>
    Boolean(token && expiresAt && state && !isPast(expiresAt, state))

  function isDue(kind: CeremonyKind): boolean {
    const reached = progress.value[kind]
    if (told.value[kind]) return true
    if (!state || !reached || reached.motion === 'complete' || isMissed(reached, state)) return false
    return hasReceipt(reached) && state.program.some(({ programItemId }) => programItemId === reached.itemId)
  }

  function holdNext(): void {
    const kind = CEREMONY_KINDS.find(isDue) ?? null
    const speech = kind && told.value[kind]
    if (speech && speech.itemId !== progress.value[speech.kind]?.itemId) {
      note({ ...NOT_BEGUN, kind: speech.kind, itemId: speech.itemId, ...speechReceiptOf(speech.stage) })
    }
    heldKind.value = kind
  }

  return {
    held,
    reset,
    reach,
    /** What was heard stays heard when the program changes. */
    read(next: LiveSessionState, account: string, isBack: boolean): void {
      const nextScope = JSON.stringify([account, next.premiereId])
      if (scope !== nextScope) {
        reset()
        scope = nextScope
        progress.value = readStageProgress(scope)
      }
      state = next
      if (isBack) told.value = {}
      for (const speech of speechesIn(next)) learn(speech)
      if (isBack || !heldKind.value) holdNext()
    },
    complete(): void {
      const reached = heldKind.value && progress.value[heldKind.value]
      if (!reached) return
      note({ ...reached, motion: 'complete', token: null, expiresAt: null })
      told.value = { ...told.value, [reached.kind]: undefined }
      holdNext()
    },
    /** The token with which the speech can be asked for again. */
    receipt: (): string | null => (held.value && hasReceipt(held.value) ? held.value.token : null),
    /** Where the speech can be heard. */
    address(): string | null {
      const stage = held.value?.stage
      return stage && state && !isPast(stage.audioExpiresAt, state) ? stage.audioUrl : null
    },
    /** The speech has been asked for again. */
    replaceStage(found: Pick<LiveStage, 'text' | 'audioDurationSeconds' | 'audioUrl'>): void {
      if (!held.value) return
      const { kind, itemId, token, expiresAt } = held.value
      const stage = { ...found, audioExpiresAt: null, resumeToken: token, resumeExpiresAt: expiresAt }
      told.value = { ...told.value, [kind]: { kind, itemId, stage } }
    },
  }
}
