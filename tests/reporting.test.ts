/*
 * Tests reporting, picking pictures and blocking in dialogs that a kit page opens directly. Each
 * test acts through the buttons and then asks the service's /dev/ addresses what has really
 * arrived, since a message on the screen doesn't prove that anything was stored or held back.
 */
import type { Page } from 'playwright-core'
import { expect, it, onTestFinished } from 'vitest'
import { findSamplePerson } from '../service/people'
import { developmentOrigin, openApp } from './support/app'
import { startOwnServer } from './support/own-server'
import { seeInPassing } from './support/passing-words'

/** The kit opens these dialogs with one tap. */
async function openKit(section: string, origin = developmentOrigin()) {
  const { page, service } = await openApp({ origin, file: 'dev/kit/phone.html', as: 'linwan', pose: { section } })
  const tap = (name: string) => page.getByRole('button', { name, exact: true }).tap()
  return { page, service, tap }
}

async function openAlbum(page: Page) {
  // The tap is started but not awaited yet. The chooser may open before the tap has finished, and
  // a wait that began only then would miss it.
  const tap = page.getByRole('button', { name: '从相册选择' }).tap()
  const [album] = await Promise.all([page.waitForEvent('filechooser'), tap])
  return album
}

const PICTURE = 'public/static/lumo-logo.png'

/** What the app can read of its newest report. */
const READ_REPORT = `import('/src/features/support/support-client.ts').then(async ({ listMyTickets, fetchTicket }) => {
  const list = await listMyTickets({ kind: 'report' })
  return (await fetchTicket(list.data.items[0].ticketId)).data
})`

it('files a report with a picture from the album', async () => {
  const { page, service, tap } = await openKit('reporting')
  await tap('举报')
  await page.getByLabel('举报说明').fill('一直在骂人')
  await tap('添加截图')
  await (await openAlbum(page)).setFiles(PICTURE)
  await page.getByText('确认前不会上传').waitFor()
  // Choosing a picture shows a preview and sends nothing; the upload waits for the button below.
  expect(await service.call('GET', '/dev/uploads')).toEqual([])
  await tap('确认上传截图')
  await page.getByText('截图已上传').waitFor()
  await tap('提交举报')
  await page.getByText('举报编号：JB').waitFor()

  const [upload] = (await service.call('GET', '/dev/uploads')) as { mediaId: string }[]
  expect(upload).toMatchObject({ purpose: 'ticket_screenshot', filename: 'lumo-logo.png', mimeType: 'image/png' })
  // Evaluated as a string, the import runs in the page and loads the app's own client there. The
  // report must carry the id of the very upload the service has listed.
  expect(await page.evaluate(READ_REPORT)).toMatchObject({ reportSource: 'comment', mediaId: upload?.mediaId })
})

const buffer = Buffer.from('Nobody can see this.')
const TEXT = { name: 'notes.txt', mimeType: 'text/plain', buffer }
const beginning = Buffer.from('89504e470d0a1a0a0000000d494844520000006400000064', 'hex')
/**
 * Name and type claim a picture, but the bytes soon go on as plain text. So the file gets past the
 * check of its kind and fails when the preview is made.
 */
const BROKEN = { name: 'broken.png', mimeType: 'image/png', buffer: Buffer.concat([beginning, buffer]) }
/**
 * 11 × 1024 × 1024 bytes, which is the 11MB named in the message and just above its limit of 10MB.
 */
const LARGE = { name: 'large.png', mimeType: 'image/png', buffer: Buffer.alloc(11 * 1024 * 1024) }

it.each([
  {
    picker: 'host',
    large: '故事照文件过大：当前 11MB，最大支持 10MB。请压缩后重新选择。',
    text: '故事照格式不支持：请选择 JPG、PNG 或 WebP 图片。',
  },
  { picker: 'system-document', large: '图片文件过大，请压缩后重新选择。', text: '请选择图片文件。' },
])(
  'refuses what is no good picture, and uploads none that was cancelled ($picker)',
  async ({ picker, large, text }) => {
    // Has to be set before the server below is started. It is removed when the test ends, so that
    // the next test doesn't inherit it.
    process.env.LUMO_ANDROID_IMAGE_PICKER = picker
    onTestFinished(() => void delete process.env.LUMO_ANDROID_IMAGE_PICKER)
    const { page, service, tap } = await openKit('picking', await startOwnServer('phone'))
    const problem = page.getByRole('dialog').getByRole('alert')
    await tap('选择故事照')
    await (await openAlbum(page)).setFiles(LARGE)
    await expect.poll(() => problem.textContent()).toBe(large)
    await (await openAlbum(page)).setFiles(TEXT)
    await expect.poll(() => problem.textContent()).toBe(text)
    // Each refusal leaves the dialog open for another choice, and its message replaces the one
    // before.
    await (await openAlbum(page)).setFiles(BROKEN)
    await expect.poll(() => problem.textContent()).toBe('图片预览失败，请重新选择后再确认。')
    expect(await page.getByRole('button', { name: '确认上传照片' }).isDisabled()).toBe(true)
    await tap('重新选择')

    // Sends the chooser's input the event of a person who closes the album without a choice. The
    // album must open again afterwards.
    await (await openAlbum(page)).element().dispatchEvent('cancel')
    await (await openAlbum(page)).setFiles(PICTURE)
    await page.getByText('确认前不会上传').waitFor()
    expect(await problem.count()).toBe(0)
    // By now a good picture has been chosen, so an empty list of uploads shows that cancelling
    // held it back.
    await tap('取消')
    await page.getByText('chooseImage:fail cancel').waitFor()
    expect(await service.call('GET', '/dev/uploads')).toEqual([])
  },
)

it("blocks a comment's author, also after an answer was lost", async () => {
  const { page, service, tap } = await openKit('reporting')
  const block = async () => {
    await page.getByRole('button', { name: '更多操作' }).first().tap()
    await tap('拉黑用户')
    await tap('拉黑')
  }
  await service.fail({ path: '/api/v1/comments/block-author/r1', does: 'drop-answer' })
  await block()
  await page.getByRole('alertdialog', { name: '拉黑未确认' }).getByRole('button', { name: '取消' }).tap()
  await service.clearFaults()
  await seeInPassing(page, '已加入黑名单', block)
  const pair = ['linwan', 'xiaoman'].map((name) => findSamplePerson(name)?.userId)
  // Blocking was tried twice, the first time with its answer dropped. The list must hold the pair
  // exactly once, the person who blocks before the one who is blocked.
  expect(await service.call('GET', '/dev/blocks')).toEqual([pair])
})
