import type { PremiereLiveAdapter } from './live-adapter'
import type { LiveStage } from './live-decode'
import {
  isAcceptableSnapshot,
  sameLiveSnapshot,
  type LiveSessionState,
  type ObservedSnapshot,
  type StageAdmission,
} from './live-session'
import type { ProgramItem } from './program-decode'

type Reads = Pick<PremiereLiveAdapter, 'fetchSnapshot' | 'fetchProgram'>

export interface StableRead {
  snapshot: ObservedSnapshot
  program: readonly ProgramItem[]
}

const ATTEMPTS = 2

/** A program counts only between two snapshots that agree; it may have changed while it was read. */
export async function readStableLiveState(
  adapter: Reads,
  base: LiveSessionState,
  isCurrent: () => boolean,
): Promise<StableRead | undefined> {
  const { premiereId } = base
  const speeches = createSpeechNote()
  for (let attempt = 0; attempt < ATTEMPTS; attempt += 1) {
    const before = await adapter.fetchSnapshot(premiereId)
    if (!isCurrent() || !isAcceptableSnapshot(base, before)) return undefined
    speeches.note(before)
    const program = await adapter.fetchProgram(premiereId)
    if (!isCurrent()) return undefined
    const after = await adapter.fetchSnapshot(premiereId)
    if (!isCurrent()) return undefined
    if (!isAcceptableSnapshot(base, after)) continue
    speeches.note(after)
    if (sameLiveSnapshot(before, after)) return { snapshot: speeches.addTo(after), program }
  }
  return undefined
}

/** Whether there is a speech at all, if only in words. */
export const canBeHeard = (stage: LiveStage | undefined): stage is LiveStage =>
  Boolean(stage && (stage.audioUrl || stage.text || stage.resumeToken))

/** A speech that was told of in the first answer may be over in the last; it is to be heard all the same. */
function createSpeechNote() {
  let noted: { programRevision: number; admission: StageAdmission } | undefined

  return {
    note({ state, stage, currentItem, programRevision }: ObservedSnapshot): void {
      const isSpeech = currentItem?.type === 'opening_ceremony' || currentItem?.type === 'curtain_call'
      if (state !== 'live' || !isSpeech || !canBeHeard(stage)) return
      const itemId = currentItem.programItemId
      if (noted?.programRevision === programRevision && noted.admission.itemId === itemId) return
      const kind = currentItem.type === 'opening_ceremony' ? 'opening' : 'curtain'
      noted = { programRevision, admission: { itemId, kind, stage } }
    },
    addTo(snapshot: ObservedSnapshot): ObservedSnapshot {
      if (noted?.programRevision !== snapshot.programRevision) return snapshot
      const isStillOn = noted.admission.itemId === snapshot.currentItem?.programItemId && canBeHeard(snapshot.stage)
      return isStillOn ? snapshot : { ...snapshot, stageAdmission: noted.admission }
    },
  }
}
