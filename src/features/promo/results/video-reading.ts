import { captureSessionCurrency } from '@/features/account/session-currency'
import { createSingleFlightRunner } from '@/lib/single-flight'
import { createLookSkips } from '@/lib/waiting-pause'
import { fetchPromoVideoMeta, type PromoVideoMeta, type PromoVideoResult } from '../creations/promo-video'

export type VideoAnswer = PromoVideoResult<PromoVideoMeta>

const ASK_AGAIN_AFTER_MS = 2000

/** A promo video for the signed-in person. An answer that comes after another sign-in counts as none. */
export async function readPromoVideo(assetId: string): Promise<VideoAnswer> {
  const isCurrent = captureSessionCurrency()
  const answer = await fetchPromoVideoMeta({ assetId })
  return isCurrent() ? answer : { ok: false, kind: 'aborted', message: '' }
}

/** Follows a video that the server is still working on, until it is told to stop. It asks less often while that fails. */
export function createVideoPolling(assetId: () => string, take: (answer: VideoAnswer) => void) {
  let skips = createLookSkips(ASK_AGAIN_AFTER_MS)
  const reading = createSingleFlightRunner({
    fetch: () => readPromoVideo(assetId()),
    apply(answer) {
      skips.note(answer.ok)
      take(answer)
    },
  })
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
      skips = createLookSkips(ASK_AGAIN_AFTER_MS)
      timer = setInterval(() => void (skips.mayLook() && reading.run()), ASK_AGAIN_AFTER_MS)
    },
    /** Not while an answer is on its way. */
    ask: (): void => void reading.run(),
    isRunning: (): boolean => timer !== undefined,
  }
}
