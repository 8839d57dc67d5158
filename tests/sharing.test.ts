/*
 * Drives the sharing features in a browser and checks their outcome: the poster in the album, the
 * poster with a foreign cover, the thumbnail for a card, and the place of the share sheet. The
 * longer steps are scripts kept as strings, which run inside the page, import the source modules
 * there or read the posed phone, and hand plain values back to the test. That is why the pages
 * come from the development origin, which serves /src paths. The tests share constants and scripts
 * but no state, as they open their own contexts.
 */
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import readQrCode from 'jsqr'
import { expect, it, onTestFinished } from 'vitest'
import { developmentOrigin, openContext } from './support/app'
import { seeInPassing } from './support/passing-words'

const LINK = 'https://share.tavlo.example/pages/h5/share-page?id=1&inv=218604913'

/** The size of the picture that went to the album, and the pixels around its code. */
const readAlbum = `(async () => {
  const picture = await createImageBitmap(await (await fetch(posedPhone.album[0])).blob())
  const drawing = new OffscreenCanvas(600, 600).getContext('2d')
  drawing.drawImage(picture, 0, 600 - picture.height)
  return { width: picture.width, pixels: Array.from(drawing.getImageData(0, 0, 600, 600).data) }
})()`

it('makes a poster whose code leads to the shared link', async () => {
  const origin = developmentOrigin()
  const page = await (await openContext()).newPage()
  // The query picks the section of the kit and the kind of phone that it poses as.
  await page.goto(`${origin}/dev/kit/phone.html?section=sharing&phone=ios`)
  // The permission has to be there before the picture is saved, since the album is read right
  // after.
  await page.evaluate("posedPhone.permissions['photo-add'] = 'authorized'")
  await page.getByRole('button', { name: '分享图', exact: true }).tap()
  const save = page.getByRole('button', { name: '保存到相册' })
  await seeInPassing(page, '分享图已保存', () => save.tap())
  // The script draws the picture so that its bottom edge meets that of a 600 px canvas. A picture
  // 1600 px high would be drawn at 600 - 1600 = -1000, so its rows 1000 to 1599 remain, with its
  // leftmost 600 columns.
  const { width, pixels } = (await page.evaluate(readAlbum)) as { width: number; pixels: number[] }
  expect(width).toBe(1128)
  // The code must therefore lie wholly in the lower left 600 by 600 px. If the reader finds none
  // it returns null, and the comparison fails with undefined.
  expect(readQrCode(Uint8ClampedArray.from(pixels), 600, 600)?.data).toBe(LINK)
})

/** Shows a cover, and then makes a poster with it. */
const SHOW_AND_DRAW = `(async (coverUrl) => {
  const cover = new Image()
  cover.src = coverUrl
  await cover.decode()
  const { makeSharePoster } = await import('/src/features/share/poster/make-poster.ts')
  const work = { title: '雨停之前别回头', description: '', kindLabel: '短剧', stats: [] }
  return makeSharePoster({ ...work, coverUrl, shareUrl: '${LINK}' })
})`

// The order matters: the cover is first shown by a plain image, whose request names no origin, so
// the browser may cache an answer for an hour that lacks the permission header. The poster then
// needs the same address for a canvas, and must not be stopped by that cached answer.
it('makes a poster with a cover that the page has shown, from a host that allows only who names an origin', async () => {
  const host = createServer(({ headers: { origin } }, response) => {
    const headers = { 'content-type': 'image/png', 'cache-control': 'max-age=3600' }
    response.writeHead(200, origin ? { ...headers, 'access-control-allow-origin': origin } : headers)
    response.end(readFileSync('public/static/lumo-logo.png'))
  }).listen(0)
  // Runs after a failed test too, so that the port doesn't stay open.
  onTestFinished(() => void host.close())
  const page = await (await openContext()).newPage()
  // The picture serves as a bare page of the right origin: the import of /src works there, and no
  // app runs beside the test.
  await page.goto(`${developmentOrigin()}/static/lumo-logo.png`)
  const coverUrl = `http://localhost:${(host.address() as AddressInfo).port}/cover.png`
  expect(await page.evaluate(`${SHOW_AND_DRAW}('${coverUrl}')`)).toMatch(/^blob:/)
})

/** Makes thumbnails of two pictures: a tall one with a red square in its clear middle, and a tiny one without a canvas. */
const makeThumbnails = `(async () => {
  const { prepareWechatThumbnail } = await import('/src/features/share/wechat-thumbnail.ts')
  const prepare = (source) => prepareWechatThumbnail(source, () => true)
  const draw = async (width, height) => {
    const canvas = new OffscreenCanvas(width, height)
    const drawing = canvas.getContext('2d')
    drawing.fillStyle = 'red'
    drawing.fillRect(width / 4, height / 2 - width / 4, width / 2, width / 2)
    return URL.createObjectURL(await canvas.convertToBlob())
  }
  const [tall, tiny] = [await draw(1080, 1920), await draw(20, 20)]
  const file = await (await fetch(await prepare(tall))).blob()
  const picture = await createImageBitmap(file)
  const drawing = new OffscreenCanvas(144, 144).getContext('2d')
  drawing.drawImage(picture, 0, 0)
  const colorAt = (x, y) => (drawing.getImageData(x, y, 1, 1).data[1] > 200 ? 'white' : 'red')
  HTMLCanvasElement.prototype.getContext = () => null
  return {
    type: file.type,
    size: [picture.width, picture.height],
    isSmall: file.size < 20_480,
    colors: [colorAt(2, 2), colorAt(40, 40)],
    isTinyKept: (await prepare(tiny)) === tiny,
  }
})()`

it('makes a small square picture on white for a WeChat card', async () => {
  const origin = developmentOrigin()
  const page = await (await openContext()).newPage()
  await page.goto(`${origin}/dev/kit/phone.html?section=sharing`)
  // A square crop from the middle scales 1080 px to 144, so the red square, from x 270 to 810,
  // covers 36 to 108: the point 40, 40 is red and 2, 2 is white. Fitting in the whole height would
  // leave 40, 40 white. The tiny picture comes last, once getContext gives null, and has to come
  // back as the same address.
  expect(await page.evaluate(makeThumbnails)).toEqual({
    type: 'image/jpeg',
    size: [144, 144],
    isSmall: true,
    colors: ['white', 'red'],
    isTinyKept: true,
  })
})

it.each(['android', 'ios'])(
  'keeps the sheet in place while its title is edited above the keyboard of %s',
  async (phone) => {
    const origin = developmentOrigin()
    const page = await (await openContext()).newPage()
    await page.emulateMedia({ reducedMotion: 'reduce' })
    await page.goto(`${origin}/dev/kit/phone.html?section=sharing&phone=${phone}&keyboard=touch`)
    await page.getByRole('button', { name: '分享面板' }).tap()
    const sheet = page.getByRole('dialog', { name: '分享至' })
    // While it rises, the browser puts it on a whole pixel.
    const topOf = async (): Promise<number> => Math.round((await sheet.boundingBox())?.y ?? 0)
    const edit = page.getByRole('button', { name: '编辑标题' })
    // A tap waits until the sheet has risen.
    await edit.tap({ trial: true })
    // Read before the editor opens, as the place to which the sheet has to return.
    const before = await topOf()
    await edit.tap()
    const editor = page.getByRole('dialog', { name: '编辑分享标题' })
    const bottomOf = async (): Promise<number> => {
      const box = await editor.boundingBox()
      return Math.round((box?.y ?? 0) + (box?.height ?? 0))
    }
    // The editor has to end where the keyboard begins, 544 px from the top. Without a box its
    // bottom reads as 0, so the poll goes on.
    await expect.poll(bottomOf).toBe(844 - 300)
    await page.getByRole('button', { name: '完成' }).tap()
    await editor.waitFor({ state: 'detached' })
    await expect.poll(topOf).toBe(before)
  },
)
