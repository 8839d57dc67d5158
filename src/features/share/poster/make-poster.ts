/*
 * Turns a share request into a poster file. Cover, logo and code encoder load side by side, then
 * the link is encoded, the text laid out and the result drawn and saved. Loading and drawing have
 * ten seconds each, and a failure or timeout in either rejects the whole call.
 */
import { settleWithin } from '@/lib/settle-within'
import { drawToFile, loadDrawablePicture } from '@/platform/canvas'
import { fetchCode } from '@/platform/late-code'
import { drawSharePoster } from './draw-poster'
import { layoutSharePoster, type SharePosterContent } from './poster-layout'

const STEP_TIMEOUT_MS = 10_000
const LOGO = '/static/lumo-logo.png'

export interface SharePosterRequest extends SharePosterContent {
  coverUrl: string
  shareUrl: string
}

const inTime = <T>(step: Promise<T>): Promise<T> =>
  settleWithin(step, STEP_TIMEOUT_MS, () => new Error('The poster took too long'))

/** Gives the path of the finished picture, three times as large as it is shown. */
export async function makeSharePoster(request: SharePosterRequest): Promise<string> {
  const { coverUrl, shareUrl } = request
  if (!coverUrl || !shareUrl) throw new Error('A poster needs a cover and a link')
  const [cover, logo, { encode }] = await inTime(
    Promise.all([loadDrawablePicture(coverUrl), loadDrawablePicture(LOGO), fetchCode(() => import('uqr'))]),
  )
  const bytes = [...new TextEncoder().encode(shareUrl)]
  // No border, because drawQrCode adds the quiet zone itself. Without the boost the level stays at
  // M, even where a higher one would fit the same size.
  const qrCode = encode(bytes, { ecc: 'M', boostEcc: false, border: 0 }).data
  const layout = layoutSharePoster(request)
  const { width, height } = layout
  const { path } = await inTime(
    drawToFile({ width, height, scale: 3 }, (drawing) =>
      drawSharePoster(drawing, layout, request, { cover, logo, qrCode }),
    ),
  )
  return path
}
