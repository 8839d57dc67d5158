import { settleWithin } from '@/lib/settle-within'
import { DEFAULT_WECHAT_SHARE_IMAGE_URL } from '@/lib/share-url'
import { drawToFile, loadDrawablePicture, type CanvasFile, type DrawablePicture } from '@/platform/canvas'

const STEP_TIMEOUT_MS = 10_000
const SIDE = 144
/** WeChat refuses larger ones. */
const MAX_BYTES = 20_480

/** The result within ten seconds, while it still matters; else nothing. Never fails. */
export async function runShareMediaTask<T>(isCurrent: () => boolean, task: () => Promise<T>): Promise<T | undefined> {
  if (!isCurrent()) return undefined
  try {
    const result = await settleWithin(task(), STEP_TIMEOUT_MS, () => new Error('share_media_timeout'))
    return isCurrent() ? result : undefined
  } catch {
    return undefined
  }
}

/** Gives the path of a small square picture for a share card, or nothing when none can be made. */
export async function prepareWechatThumbnail(source: string, isCurrent: () => boolean): Promise<string | undefined> {
  if (source === DEFAULT_WECHAT_SHARE_IMAGE_URL) return source
  const picture = await runShareMediaTask(isCurrent, () => loadDrawablePicture(source))
  if (!picture) return undefined
  for (const draw of [drawSquare, drawCompressed]) {
    const file = await runShareMediaTask(isCurrent, () => draw(picture))
    if (file && file.bytes > 0 && file.bytes < MAX_BYTES) return file.path
  }
  return undefined
}

function drawSquare({ image, width, height }: DrawablePicture): Promise<CanvasFile> {
  const cut = Math.min(width, height)
  return drawToFile({ width: SIDE, height: SIDE, type: 'jpeg', quality: 0.6 }, (drawing) => {
    drawing.fillStyle = '#ffffff'
    drawing.fillRect(0, 0, SIDE, SIDE)
    drawing.drawImage(image, (width - cut) / 2, (height - cut) / 2, cut, cut, 0, 0, SIDE, SIDE)
  })
}

function drawCompressed({ image, width, height }: DrawablePicture): Promise<CanvasFile> {
  const shownHeight = Math.max(1, Math.round((height * SIDE) / width))
  return drawToFile({ width: SIDE, height: shownHeight, type: 'jpeg', quality: 0.55 }, (drawing) =>
    drawing.drawImage(image, 0, 0, SIDE, shownHeight),
  )
}
