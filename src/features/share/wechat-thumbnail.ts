import { settleWithin } from '@/lib/settle-within'
import { DEFAULT_WECHAT_SHARE_IMAGE_URL } from '@/lib/share-url'
import {
  drawToFile,
  loadDrawablePicture,
  readPictureFile,
  type CanvasFile,
  type DrawablePicture,
  type Drawing,
} from '@/platform/canvas'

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
  const square = await runShareMediaTask(isCurrent, () => drawSquare(picture))
  if (isSmall(square)) return square.path
  // A phone that is short of memory can't draw. The picture itself may be small enough then.
  const file =
    (await runShareMediaTask(isCurrent, () => drawCompressed(picture))) ??
    (await runShareMediaTask(isCurrent, () => readPictureFile(picture)))
  return isSmall(file) ? file.path : undefined
}

const isSmall = (file: CanvasFile | undefined): file is CanvasFile =>
  file !== undefined && file.bytes > 0 && file.bytes < MAX_BYTES

function drawSquare({ image, width, height }: DrawablePicture): Promise<CanvasFile> {
  const cut = Math.min(width, height)
  return drawOnWhite(SIDE, 0.6, (drawing) =>
    drawing.drawImage(image, (width - cut) / 2, (height - cut) / 2, cut, cut, 0, 0, SIDE, SIDE),
  )
}

function drawCompressed({ image, width, height }: DrawablePicture): Promise<CanvasFile> {
  const shownHeight = Math.max(1, Math.round((height * SIDE) / width))
  return drawOnWhite(shownHeight, 0.55, (drawing) => drawing.drawImage(image, 0, 0, SIDE, shownHeight))
}

/** What is transparent would turn black in a JPEG. */
function drawOnWhite(height: number, quality: number, draw: (drawing: Drawing) => void): Promise<CanvasFile> {
  return drawToFile({ width: SIDE, height, type: 'jpeg', quality }, (drawing) => {
    drawing.fillStyle = '#ffffff'
    drawing.fillRect(0, 0, SIDE, height)
    draw(drawing)
  })
}
