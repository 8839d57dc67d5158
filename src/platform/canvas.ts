import { shellModule } from './shell'
import { downloadTemporaryFile } from './temporary-file'

export type Drawing = CanvasRenderingContext2D

export interface DrawablePicture {
  image: CanvasImageSource
  width: number
  height: number
  /** The file that it was read from. */
  path: string
}

export interface CanvasFile {
  path: string
  bytes: number
}

/** Loads a picture for a canvas. One from the web is fetched first, or the canvas could not be exported. */
export async function loadDrawablePicture(source: string): Promise<DrawablePicture> {
  const image = new Image()
  const path = /^https?:/i.test(source) ? (await downloadTemporaryFile(source)).path : source
  try {
    image.src = path
    await image.decode()
  } finally {
    // What was fetched for this picture alone would stay in memory as long as its address.
    if (path !== source) URL.revokeObjectURL(path)
  }
  const { naturalWidth: width, naturalHeight: height } = image
  if (width <= 0 || height <= 0) throw new Error('The picture has no size')
  return { image, width, height, path }
}

/** The picture as it came. Only a phone keeps it as a file. */
export async function readPictureFile({ path }: DrawablePicture): Promise<CanvasFile> {
  return { path, bytes: (await shellModule('files')?.size(path)) ?? 0 }
}

/** Draws in units of `width` × `height` and gives a file that is `scale` times as large. */
export async function drawToFile(
  { width, height, scale = 1, type = 'png', quality }: CanvasFormat,
  draw: (drawing: Drawing) => void,
): Promise<CanvasFile> {
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(width * scale)
  canvas.height = Math.round(height * scale)
  const drawing = canvas.getContext('2d')
  if (!drawing) throw new Error('No canvas')
  drawing.scale(scale, scale)
  // Else letters snap to the pixels of the screen, which the file doesn't have.
  drawing.textRendering = 'geometricPrecision'
  draw(drawing)
  const file = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, `image/${type}`, quality))
  if (!file) throw new Error('The canvas could not be exported')
  return { path: URL.createObjectURL(file), bytes: file.size }
}

/** A drawn picture stays in memory until it is released. */
export const releaseDrawnFile = (path: string): void => URL.revokeObjectURL(path)

export interface CanvasFormat {
  width: number
  height: number
  scale?: number
  type?: 'png' | 'jpeg'
  quality?: number
}

export interface TypeFace {
  /** As in CSS. */
  family: string
  weight: number
}

const MEASURED_SIZE = 100

/** Gives the width of a text whose type is one unit high. Asks the fonts once for each text. */
export function createTextMeasure(): (text: string, face: TypeFace) => number {
  const drawing = document.createElement('canvas').getContext('2d')
  if (drawing) drawing.textRendering = 'geometricPrecision'
  const known = new Map<string, number>()
  return (text, { family, weight }) => {
    const key = `${weight} ${family} ${text}`
    const measured = known.get(key)
    if (measured !== undefined) return measured
    let width = Number.NaN
    if (drawing) {
      drawing.font = `${weight} ${MEASURED_SIZE}px ${family}`
      width = drawing.measureText(text).width / MEASURED_SIZE
    }
    // A Chinese character is as wide as it is high.
    if (!(width >= 0)) width = Array.from(text).length
    known.set(key, width)
    return width
  }
}
