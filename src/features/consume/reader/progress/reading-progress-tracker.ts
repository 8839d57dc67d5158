import { createProgressSequenceStore, type ProgressSequenceStore } from '../../content/progress-sequence-store'
import { ratioToPosition } from '../reader-ratio'
import { commitReadingRecord } from './reading-records'
import { submitReadingProgress } from './submit-reading-progress'

interface Place {
  componentId: string
  position: number
}

const NONE = -1

export type ReadingProgressTracker = ReturnType<typeof createReadingProgressTracker>

/** What the reports of a chapter are numbered by. */
export const sequenceKeyOf = (releaseId: string, chapterId: string): string =>
  `lumo.reading.progress.sequence.${releaseId}.${chapterId}`

const isSame = (one: Place, other: Place): boolean =>
  one.componentId === other.componentId && one.position === other.position

/**
 * Follows the reader through one story, and reports at each flush where they are now and where they left the chapters
 * that they went through. Reports go out one after another; what didn't arrive goes first the next time.
 */
export function createReadingProgressTracker({
  releaseId,
  componentId = '',
  sequences = createProgressSequenceStore(),
}: {
  releaseId: string
  componentId?: string
  sequences?: ProgressSequenceStore
}) {
  let current = componentId
  let latest = NONE
  let lastSent = NONE
  let isStopped = false
  let queue: Place[] = []
  const inFlight = new Set<Place>()
  let lastFlush: Promise<unknown> = Promise.resolve()

  function unsentPlace(): Place | undefined {
    if (!current || latest === NONE || latest === lastSent) return undefined
    const place = { componentId: current, position: latest }
    const isWaiting = [...inFlight, ...queue.slice(-1)].some((waiting) => isSame(waiting, place))
    return isWaiting ? undefined : place
  }

  function leaveChapter(): void {
    const left = unsentPlace()
    const last = queue.at(-1)
    if (left && last?.componentId === left.componentId) last.position = left.position
    else if (left) queue.push(left)
  }

  async function send(places: Place[]): Promise<boolean> {
    let hasSent = false
    for (const [index, place] of places.entries()) {
      if (isStopped) break
      const clientSequence = sequences.next(sequenceKeyOf(releaseId, place.componentId))
      const result = await submitReadingProgress({ releaseId, ...place, clientSequence })
      if (result.ok) {
        hasSent = true
        if (place.componentId === current) lastSent = place.position
      } else if (result.kind !== 'invalid') {
        // A chapter that the server refuses for good must not hold back those after it. Anything else is tried again.
        isStopped = result.kind === 'forbidden'
        queue = [...places.slice(index), ...queue]
        break
      }
    }
    return hasSent
  }

  return {
    track(chapterId: string, ratio: number): boolean {
      const id = chapterId.trim()
      if (!id || !Number.isFinite(ratio)) return false
      if (id !== current) {
        leaveChapter()
        current = id
        lastSent = NONE
      }
      latest = ratioToPosition(ratio)
      const clientEventId = `reading:${releaseId}`
      const reading = { resourceId: releaseId, kind: 'reader', position: latest, clientEventId } as const
      return commitReadingRecord({ ...reading, now: Date.now() }).ok
    },

    /** True when at least one report arrived. */
    flush(): Promise<boolean> {
      const now = unsentPlace()
      const places = now ? [...queue, now] : queue
      queue = []
      for (const place of places) inFlight.add(place)
      const sending = lastFlush
        .then(() => send(places))
        .finally(() => places.forEach((place) => inFlight.delete(place)))
      lastFlush = sending.catch(() => undefined)
      return sending
    },

    /** The reader opened where the server said: that needs no report. */
    seed(chapterId: string, ratio: number, clientSequence: number): void {
      const id = chapterId.trim()
      if (!id || !Number.isFinite(ratio)) return
      current = id
      latest = lastSent = ratioToPosition(ratio)
      if (clientSequence > 0) sequences.adopt(sequenceKeyOf(releaseId, id), clientSequence)
    },

    latestPosition: () => latest,
    lastSentPosition: () => lastSent,
  }
}
