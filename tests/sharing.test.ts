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

it.each(['android', 'ios'])(
  'keeps the sheet in place while its title is edited above the keyboard of %s',
  async (phone) => {
    const origin = await startDevelopmentServer('phone')
    const page = await (await openContext()).newPage()
    await page.emulateMedia({ reducedMotion: 'reduce' })
    await page.goto(`${origin}/dev/kit/phone.html?phone=${phone}&keyboard=touch`)
    await page.getByRole('button', { name: '分享面板' }).tap()
    const sheet = page.getByRole('dialog', { name: '分享至' })
    // While it rises, the browser puts it on a whole pixel.
    const topOf = async (): Promise<number> => Math.round((await sheet.boundingBox())?.y ?? 0)
    const before = await topOf()
    await page.getByRole('button', { name: '编辑标题' }).tap()
    const editor = page.getByRole('dialog', { name: '编辑分享标题' })
    const bottomOf = async (): Promise<number> => {
      const box = await editor.boundingBox()
      return Math.round((box?.y ?? 0) + (box?.height ?? 0))
    }
    await expect.poll(bottomOf).toBe(844 - 300)
    await page.getByRole('button', { name: '完成' }).tap()
    await editor.waitFor({ state: 'detached' })
    await expect.poll(topOf).toBe(before)
  },
)
