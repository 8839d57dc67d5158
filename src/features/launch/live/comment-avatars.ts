import { writeLog } from '@/platform/log'
import { premiereStreamId, type PremiereRealtimeEvent } from './event-decode'
import type { PremiereLiveAdapter } from './live-adapter'
import type { LiveSessionState } from './live-session'

/** The pictures beside comments. Their addresses end with the line through which they came. */
export interface CommentAvatars {
  /** Takes them away, and gives the sequences of their comments. */
  invalidate(): readonly number[]
  restore(comments: readonly PremiereRealtimeEvent[]): void
}

/** Brings the pictures back once there is a line again, with as few reads as will do. */
export function createAvatarRestorer(adapter: Pick<PremiereLiveAdapter, 'pollEvents'>, avatars?: CommentAvatars) {
  let bareComments: readonly number[] = []

  async function readAgain(sequences: readonly number[], state: LiveSessionState, isCurrent: () => boolean) {
    const { premiereId, cursorScope, lastSequence } = state
    const place = { streamId: premiereStreamId(premiereId), cursorScope: cursorScope ?? '' }
    let covered = 0
    for (const sequence of [...sequences].sort((one, other) => one - other)) {
      if (sequence <= covered) continue
      const page = await adapter.pollEvents({ ...place, afterSequence: sequence - 1 })
      if (!isCurrent()) return
      // Later comments have brought their pictures themselves.
      const isKnown = (event: PremiereRealtimeEvent) => event.sequence <= lastSequence
      avatars?.restore(page.events.filter((event) => event.kind === 'premiere.comment' && isKnown(event)))
      covered = Math.max(sequence, page.lastSequence)
    }
  }

  return {
    lose: () => void (bareComments = avatars?.invalidate() ?? []),
    async restore(state: LiveSessionState, isCurrent: () => boolean): Promise<void> {
      const sequences = bareComments
      bareComments = []
      try {
        await readAgain(sequences, state, isCurrent)
      } catch {
        const message = '[premiere-live] comment avatar refresh unavailable'
        if (isCurrent()) writeLog({ level: 'warning', source: 'features/launch/live-runtime', message })
      }
    },
  }
}
