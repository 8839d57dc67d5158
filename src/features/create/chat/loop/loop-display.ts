/*
 * Turns a loop, as it was decoded, into what the chat shows of it. One function maps the phase to
 * a state, an action and a copy; the other picks the direction to put beside it. They share
 * nothing but the loop they are given, and both answer null when there is nothing to show.
 */
import { snapshotFailureCopy } from '../materials/story-card-flow'
import type { CreationLoop } from './creation-loop'

export interface LoopDisplay {
  state:
    | 'foreground-waiting'
    | 'background-waiting'
    | 'awaiting-answer'
    | 'ready-to-confirm'
    | 'confirming'
    | 'confirmed'
    | 'cancelled'
    | 'blocked-recoverable'
    | 'blocked-terminal'
  action: 'none' | 'answer' | 'confirm' | 'generate-characters' | 'recover' | 'back-to-interview'
  copy: string
  /** The confirmation has to be repeated. */
  isAgain?: boolean
  /**
   * Set for 'awaiting-answer' alone; show() leaves it null for the other states.
   */
  pendingQuestion: CreationLoop['pendingQuestion']
}

const show = (state: LoopDisplay['state'], action: LoopDisplay['action'], copy: string): LoopDisplay => ({
  state,
  action,
  copy,
  pendingQuestion: null,
})

/** How a loop is shown; null while there is nothing to show. */
export function loopDisplayOf(loop: CreationLoop | null | undefined): LoopDisplay | null {
  if (!loop) return null
  const { phase, pendingQuestion, processing, failure } = loop
  // Worked out before the switch because two phases need it: 'ready_to_confirm' and 'blocked'.
  const { copy, isSnapshotSystemFailure } = snapshotFailureCopy(failure)
  switch (phase) {
    case 'processing':
      return processing?.foregroundWaitElapsed
        ? show('background-waiting', 'none', '还在整理，完成后会自动继续，不用你操作。')
        : show('foreground-waiting', 'none', '正在整理素材…')
    case 'awaiting_answer':
      // Without a pending question this is null, so nothing is shown. The question comes after the
      // spread, or the null from show() would replace it.
      return pendingQuestion && { ...show('awaiting-answer', 'answer', pendingQuestion.question), pendingQuestion }
    case 'ready_to_confirm': {
      // The copy of a snapshot failure stands alone. Any other gets the request to confirm again:
      // '没成功。' becomes '没成功。请再确认一次。'.
      const failed = isSnapshotSystemFailure ? copy : `${copy}请再确认一次。`
      const ready = show('ready-to-confirm', 'confirm', failure ? failed : '这个故事方向可以确认了。')
      return failure ? { ...ready, isAgain: true } : ready
    }
    case 'confirming':
      return show('confirming', 'none', '正在生成故事卡…')
    case 'confirmed':
      return show('confirmed', 'generate-characters', '故事方向已确认。')
    case 'cancelled':
      return show('cancelled', 'back-to-interview', '这次确认已取消。')
    case 'blocked':
      // A missing failure, or one without the flag, counts as terminal, so recovery is offered
      // only when the loop says so.
      return failure?.recoverable
        ? show('blocked-recoverable', 'recover', copy || '暂时没能完成，可以重试。')
        : show('blocked-terminal', 'back-to-interview', copy || '这次没能完成，可以回到采访继续讲。')
    default:
      return null
  }
}

export interface DirectionPreview {
  promise: string
  structure: { opening: string; development: string; turn: string; resolution: string } | null
}

interface Candidate {
  contentHash: string
  promise: string
  structure: DirectionPreview['structure']
}

/** The direction that a loop proposes, or the one that was assessed for it. */
export function loopDirectionOf(loop: CreationLoop | null | undefined, candidate?: Candidate | null) {
  if (!loop || loop.phase === 'confirmed' || loop.phase === 'cancelled') return null
  // An empty hash must not count, since it would equal an empty versionRef and let in a candidate
  // that was assessed for something else.
  const isMeant = candidate?.contentHash && candidate.contentHash === loop.object?.versionRef
  // The loop's own preview goes first; the candidate is used only when that has neither promise
  // nor structure.
  for (const source of [loop.directionPreview, isMeant ? candidate : undefined]) {
    const direction: DirectionPreview = { promise: source?.promise.trim() ?? '', structure: source?.structure ?? null }
    // Either part is enough. A promise of blanks has been trimmed to '' and doesn't count.
    if (direction.promise || direction.structure) return direction
  }
  return null
}
