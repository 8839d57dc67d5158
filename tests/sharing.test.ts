import readQrCode from 'jsqr'
import { expect, it } from 'vitest'
import { openContext } from './support/app'
import { startDevelopmentServer } from './support/development-server'

const LINK = 'https://share.tavlo.example/pages/h5/share-page?id=1&inv=218604913'

/** The size of the picture that went to the album, and the pixels around its code. */
const readAlbum = `(async () => {
  const picture = await createImageBitmap(await (await fetch(posedPhone.album[0])).blob())
  const drawing = new OffscreenCanvas(384, 420).getContext('2d')
  drawing.drawImage(picture, 0, 420 - picture.height)
  return { width: picture.width, pixels: Array.from(drawing.getImageData(0, 0, 384, 420).data) }
})()`

it('makes a poster whose code leads to the shared link', async () => {
  const origin = await startDevelopmentServer('phone')
  const page = await (await openContext()).newPage()
  await page.goto(`${origin}/dev/kit/phone.html?phone=ios`)
  await page.evaluate("posedPhone.permissions['photo-add'] = 'authorized'")
  await page.getByRole('button', { name: '分享图', exact: true }).tap()
  await page.getByRole('button', { name: '保存到相册' }).tap()
  await page.getByText('分享图已保存').waitFor()
  const { width, pixels } = (await page.evaluate(readAlbum)) as { width: number; pixels: number[] }
  expect(width).toBe(1128)
  expect(readQrCode(Uint8ClampedArray.from(pixels), 384, 420)?.data).toBe(LINK)
})
