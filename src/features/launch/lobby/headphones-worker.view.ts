/*
 * Draws inside a worker: a message with a canvas starts the drawing, later ones steer it, and its
 * news is posted back.
 */
import { drawHeadphones, type DrawingOrder, type HeadphonesDrawing, type PictureSize } from './headphones-drawing'

export type DrawingMessage = ({ canvas: OffscreenCanvas } & DrawingOrder) | { resize: PictureSize } | 'settle'

let drawing: HeadphonesDrawing | undefined

addEventListener('message', ({ data }: MessageEvent<DrawingMessage>) => {
  // The string is checked first, as "in" throws on one.
  if (data === 'settle') drawing?.settle()
  else if ('resize' in data) drawing?.resize(data.resize)
  else drawing = drawHeadphones(data.canvas, data, (news) => postMessage(news))
})
