/*
 * Imitates scanning a code while the app is covered. The pose can force a failure or supply the
 * text; otherwise a picture is chosen and its QR code decoded.
 */
import { choosePicturesInBrowser } from '@/platform/pictures'
import type { CodeScannerModule } from '@/platform/shell'
import { coverApp } from './cover-app'
import type { Pose } from './pose'

/** Scans what `window.posedPhone.codeInSight` says, or else a picture of this computer. */
export const poseCodeScanner = (pose: Pose): CodeScannerModule => ({ scan: () => coverApp(() => scan(pose)) })

async function scan({ scanner, codeInSight }: Pose): Promise<string> {
  // The forced outcomes come before `codeInSight`, so they hold even when a code is set.
  if (scanner === 'cancelled') throw new Error('scanCode:fail cancel')
  if (scanner === 'fails') throw new Error('scanCode:fail')
  // This promise never settles, like a scanner that gives no answer.
  if (scanner === 'hangs') return new Promise(() => undefined)
  if (codeInSight) return codeInSight
  const [picture] = await choosePicturesInBrowser({ count: 1, sources: ['album'], quality: 'original' })
  // Choosing no picture counts as cancelling.
  if (!picture) throw new Error('scanCode:fail cancel')
  return readCode(picture.path)
}

/** An album shows its pictures on black, so a code without white around it can't be read there. */
async function readCode(path: string): Promise<string> {
  const image = new Image()
  image.src = path
  await image.decode()
  const margin = 40
  // A picture of 300 by 300 gets a canvas of 380 by 380 and is drawn at 40, 40. The canvas fills
  // with black unless told otherwise, which makes the dark border.
  const [width, height] = [image.naturalWidth + 2 * margin, image.naturalHeight + 2 * margin]
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('scanCode:fail')
  context.fillRect(0, 0, width, height)
  context.drawImage(image, margin, margin)
  // The decoder is loaded only when a picture really has to be read.
  const { default: readQr } = await import('jsqr')
  const code = readQr(context.getImageData(0, 0, width, height).data, width, height)
  if (!code) throw new Error('scanCode:fail no code')
  return code.data
}
