/*
 * Checks photos on their way from the phone to the service. The first test makes its own pictures
 * inside the browser, has window.checkPhoto prepare them, and compares size, direction and colour
 * of what would be sent. The others go through the wizard with pictures from the disk: one needs
 * somebody's agreement before a character is drawn, the rest let the first upload hang and then
 * leave the form or the app, to see that the work still gets done.
 */
import { expect, it } from 'vitest'
import type { PromoPhotoPayload } from '@/features/promo/wizard/photos/read-promo-photo'
import { developmentOrigin, openApp } from './support/app'
import { leaveApp, openWizard, type OpenedWizard } from './support/promo-wizard'

declare global {
  interface Window {
    /** Of `dev/photos`. */
    checkPhoto?(path: string): Promise<PromoPhotoPayload>
  }
}

interface Shot {
  width: number
  height: number
  /** As the camera notes it: 6 when it was held upright. */
  orientation?: number
  type?: string
  /** Its name has no ending, so that nobody knows what it is. */
  isUnnamed?: boolean
}

/** Runs in the browser: takes a photo whose upper left corner is red, and uploads it. */
async function uploadShot({ width, height, orientation = 0, type = 'image/jpeg', isUnnamed = false }: Shot) {
  // Playwright sends this function to the page as source text. Nothing of this module can be
  // reached from here, so all that it needs comes in as the shot, and only plain data can go back.
  const canvas = new OffscreenCanvas(width, height)
  const pen = canvas.getContext('2d')
  if (!pen) throw new Error('no canvas')
  // Something to compress: a plain picture would be small in any case.
  for (let spot = 0; spot < width * height; spot += 200) {
    pen.fillStyle = `hsl(${spot % 360} 60% ${30 + (spot % 50)}%)`
    pen.fillRect(Math.random() * width, Math.random() * height, 12, 9)
  }
  // Drawn after the spots, so that none of them covers it.
  pen.fillStyle = '#f00'
  pen.fillRect(0, 0, width / 4, height / 4)
  const file = await canvas.convertToBlob({ type, quality: 0.95 })
  const exif = [0xff, 0xe1, 0, 34, 69, 120, 105, 102, 0, 0, 77, 77, 0, 42, 0, 0, 0, 8, 0, 1]
  const turn = [1, 18, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0, 0, 0, 0, 0]
  // The orientation goes in behind the first two bytes, the start marker of a JPEG. The segment is
  // 20 + 16 = 36 bytes long, a number that isSame counts on below. With orientation 0 the file
  // stays as the canvas wrote it.
  const parts = orientation ? [file.slice(0, 2), Uint8Array.from([...exif, ...turn]), file.slice(2)] : [file]
  const path = URL.createObjectURL(new Blob(parts, { type: isUnnamed ? '' : type }))

  const tasks: number[] = []
  const observer = new PerformanceObserver((list) => tasks.push(...list.getEntries().map((entry) => entry.duration)))
  observer.observe({ type: 'longtask' })
  const startedAt = performance.now()
  const photo = await window.checkPhoto?.(path)
  const tookMs = performance.now() - startedAt
  // Long tasks are reported some time after they end, and disconnecting at once would lose the
  // last ones.
  await new Promise((resolve) => setTimeout(resolve, 200))
  observer.disconnect()

  // The data address serves only to turn base64 back into bytes, so that their number and the
  // picture can be examined.
  const sent = await (await fetch(`data:image/png;base64,${photo?.content_base64}`)).blob()
  const picture = await createImageBitmap(sent)
  const { width: wide, height: high } = picture
  const look = new OffscreenCanvas(wide, high).getContext('2d')
  look?.drawImage(picture, 0, 0)
  const isRed = (x: number) => {
    // Compression shifts colours a little, so nearly red is enough.
    const [red = 0, green = 0] = look?.getImageData(x, 20, 1, 1).data ?? []
    return red > 240 && green < 20
  }
  // Only the number of bytes is compared: a photo that is passed on untouched has the length of
  // the canvas file plus the 36 bytes, if they were added.
  const isSame = sent.size === file.size + (orientation ? 36 : 0)
  return { size: [wide, high], isSame, redOn: isRed(20) ? 'left' : isRed(wide - 20) ? 'right' : '', tookMs, tasks }
}

it('sends photos upright and small enough, while the page goes on answering', async () => {
  const origin = developmentOrigin()
  const { page } = await openApp({ origin, file: 'dev/photos/index.html' })
  await page.waitForFunction(() => window.checkPhoto)
  const upload = (shot: Shot) => page.evaluate(uploadShot, shot)

  const { tookMs, tasks, ...turned } = await upload({ width: 4000, height: 3000, orientation: 6 })
  // Held upright, 4000 × 3000 becomes 3000 × 4000, and scaled by 0.512 it is 1536 × 2048. The turn
  // moves the red corner from the upper left to the upper right, where it is 384 wide and 512
  // high, so the pixel at x = 1516, y = 20 lies in it.
  expect(turned).toEqual({ size: [1536, 2048], isSame: false, redOn: 'right' })
  // Drawing in the page itself would hold it up for most of that time.
  expect(Math.max(0, ...tasks)).toBeLessThan(tookMs / 6)

  // Orientation 1 means that nothing has to be turned, and the picture is small, so its bytes may
  // go as they are. A WebP of that kind is converted all the same, while a JPEG without a type is
  // still recognised.
  expect(await upload({ width: 800, height: 600, orientation: 1 })).toMatchObject({ isSame: true, redOn: 'left' })
  expect(await upload({ width: 500, height: 400, type: 'image/webp' })).toMatchObject({ isSame: false })
  expect(await upload({ width: 500, height: 400, isUnnamed: true })).toMatchObject({ isSame: true })
  await expect(upload({ width: 60, height: 600 })).rejects.toThrow('照片宽高须至少为 64 像素')
})

it('draws a character after a photo that somebody has agreed to', async () => {
  const { page, named, tapAfterSheet, begin, service } = await openWizard()
  await service.call('POST', '/dev/promos', { pace: 0.05 })
  await begin()
  await named('创建人物').tap()
  await named('真人演').tap()
  expect(await named('生成角色资产').isDisabled()).toBe(true)

  await named('选择清晰面部').tap()
  // The chooser is awaited before the tap that opens it, as its event could otherwise pass
  // unheard.
  const [album] = await Promise.all([page.waitForEvent('filechooser'), named('从相册选择').tap()])
  await album.setFiles('service/promo/pictures/files/qinghe-young.webp')
  await named('确认使用照片').tap()
  await page.getByText('请先确认肖像授权').waitFor()
  await page.getByRole('checkbox').tap()
  await tapAfterSheet('生成角色资产')
  await page.getByText('角色资产1/2 已确认').waitFor({ timeout: 30_000 })
})

it('holds up nothing with the photo of a prop that got stuck, once its form was left', async () => {
  const { page, begin, service, createFromPhoto } = await openWizard()
  await service.call('POST', '/dev/promos', { pace: 0.05, hasRoles: false })
  await begin()
  const path = '/api/v2/promo-creations/*/asset-workbench/photos'
  // Only one upload hangs; the next one to the same path gets through.
  await service.fail({ path, method: 'POST', does: 'hang', times: 1 })
  const sent = page.waitForRequest((request) => request.url().endsWith('/photos'))
  await createFromPhoto('service/promo/pictures/files/suyun-young.webp')
  // The form may be left only when the first photo is under way, or the hanging upload would be
  // used up by the second one.
  await sent
  await page.goBack()
  await createFromPhoto('service/promo/pictures/files/qinghe-young.webp')
  await expect.poll(() => page.getByText('本项已确认').isVisible(), { timeout: 30_000 }).toBe(true)
})

it.each<[string, (app: OpenedWizard) => Promise<void>]>([
  ['goes on with a photo that got stuck, once the app was left', leaveApp],
  [
    'takes another photo after one got stuck and its form was left',
    async ({ page, createFromPhoto }) => {
      await page.goBack()
      await createFromPhoto('service/promo/pictures/files/suyun-young.webp')
    },
  ],
])('%s', async (_, goOn) => {
  const app = await openWizard()
  const { page, begin, service, createFromPhoto } = app
  await service.call('POST', '/dev/promos', { pace: 0.05 })
  await begin()
  const path = '/api/v2/promo-creations/*/asset-workbench/photos'
  await service.fail({ path, method: 'POST', does: 'hang', times: 1 })
  const sent = page.waitForRequest((request) => request.url().endsWith('/photos'))
  await createFromPhoto('service/promo/pictures/files/qinghe-young.webp')
  await sent
  // Both rows share all the rest and differ in this step alone: leaving the app and coming back to
  // the same photo, or leaving the form and taking another.
  await goOn(app)
  await expect.poll(() => page.getByText('角色资产1/2 已确认').isVisible(), { timeout: 30_000 }).toBe(true)
})
