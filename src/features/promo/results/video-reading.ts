import { captureSessionCurrency } from '@/features/account/session-currency'
import { readUntil } from '@/lib/read-until'
import { createSingleFlightRunner } from '@/lib/single-flight'
import { monotonicNowMs } from '@/platform/clock'
import { fetchPromoVideoMeta, type PromoVideoMeta, type PromoVideoResult } from '../creations/promo-video'

export type VideoAnswer = PromoVideoResult<PromoVideoMeta>

const ASK_AGAIN_AFTER_MS = 2000
/** What was asked this long after a write knows of it. */
const CATCH_UP_MS = 3000

interface VideoWrite {
  readonly atMs: number
  isSameSession(): boolean
  isIn(video: PromoVideoMeta): boolean
}

const lastWrites = new Map<string, VideoWrite>()

/** Call it when a video was changed, or may have been. `isIn` tells an answer that knows of the change from an older one. */
export function noteVideoWrite(assetId: string, isIn: (video: PromoVideoMeta) => boolean): void {
  lastWrites.set(assetId, { atMs: monotonicNowMs(), isSameSession: captureSessionCurrency(), isIn })
}

async function readOnce(assetId: string): Promise<{ answer: VideoAnswer; isOutdated: boolean }> {
  const askedAtMs = monotonicNowMs()
  const answer = await fetchPromoVideoMeta({ assetId })
  const write = lastWrites.get(assetId)
  const mayBeOlder = write?.isSameSession() && askedAtMs < write.atMs + CATCH_UP_MS
  return { answer, isOutdated: answer.ok && mayBeOlder === true && !write?.isIn(answer.data) }
}

/** A promo video for the signed-in person, with their last change. An answer that comes after another sign-in counts as none. */
export async function readPromoVideo(assetId: string): Promise<VideoAnswer> {
  const isCurrent = captureSessionCurrency()
  const { answer } = await readUntil(
    () => readOnce(assetId),
    ({ isOutdated }) => !isOutdated || !isCurrent(),
  )
  return isCurrent() ? answer : { ok: false, kind: 'aborted', message: '' }
}

/** Follows a video that the server is still working on, until it is told to stop. */
export function createVideoPolling(assetId: () => string, take: (answer: VideoAnswer) => void) {
  const reading = createSingleFlightRunner({ fetch: () => readPromoVideo(assetId()), apply: take })
  let timer: ReturnType<typeof setInterval> | undefined

  function stop(): void {
    reading.invalidate()
    clearInterval(timer)
    timer = undefined
  }

  return {
    stop,
    start(): void {
      stop()
      timer = setInterval(() => void reading.run(), ASK_AGAIN_AFTER_MS)
    },
    /** Not while an answer is on its way. */
    ask: (): void => void reading.run(),
    isRunning: (): boolean => timer !== undefined,
  }
}
