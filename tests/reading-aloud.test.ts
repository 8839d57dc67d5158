/*
 * Checks on a posed phone that replies in a chat are read aloud by one voice at a time, and that
 * the reader can stop, switch off or retry it. The tests follow the voice in two ways: by the
 * label of each message's button, and by whether the voice reports a time.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openCreateTab } from './support/create-tab'
import { playGuestVideo } from './support/guest-video'
import { seeInPassing } from './support/passing-words'

/**
 * A missing phone or voice gives undefined as well, and so counts as silence.
 */
const isHeard = (page: Page): Promise<boolean> =>
  page.evaluate(() => window.posedPhone?.readerVoice?.timeMs() !== undefined)

/**
 * The quiet label is contained in the speaking one, so without exact the first locator would match
 * both kinds of button.
 */
const speakersOf = (page: Page) => ({
  quiet: page.getByRole('button', { name: '朗读本条消息', exact: true }),
  speaking: page.getByRole('button', { name: '停止朗读本条消息' }),
})

it.each(['android', 'ios'] as const)('reads the reply to a turn aloud on %s, one voice at a time', async (phone) => {
  const { page, rows, say, service } = await openCreateTab(phone)
  const { quiet, speaking } = speakersOf(page)
  await say('伞是我后来撑坏的，那天放学的路上风很大，我跑得很快，一直跑到灯笼巷口才敢停下来，回头看看有没有人追我。')
  await speaking.waitFor()
  expect((await rows(1))[0]).toMatch(/^记者：.{6}/)
  const ofReply = page.locator('.chat-row').last().getByRole('button')
  expect(await ofReply.getAttribute('aria-label')).toBe('停止朗读本条消息')

  // Another message instead of the first.
  await quiet.last().tap()
  await expect.poll(() => ofReply.getAttribute('aria-label')).toBe('朗读本条消息')
  await speaking.waitFor()
  expect(await speaking.count()).toBe(1)

  // An address that has expired costs no word.
  await service.fail({ path: '/media/creation-speech/*', does: 'expire' })
  await ofReply.tap()
  await speaking.waitFor()
  await expect.poll(() => ofReply.getAttribute('aria-label')).toBe('停止朗读本条消息')

  // A new turn.
  await say('后来修好了。')
  // Read once, without polling: the old voice must already be silent when the new turn has been
  // said.
  expect(await isHeard(page)).toBe(false)
  await speaking.waitFor()
  await playGuestVideo(page)
  await expect.poll(() => isHeard(page)).toBe(false)
})

it('reads only what it is asked for once reading is switched off, and says when it can not', async () => {
  const { page, say, service } = await openCreateTab('android')
  const { quiet, speaking } = speakersOf(page)
  await page.getByRole('button', { name: '打开采访列表' }).tap()
  await page.getByRole('button', { name: '语音与文字设置' }).tap()
  await page.getByRole('button', { name: '关闭语音朗读' }).tap()
  await page.getByRole('button', { name: '开启语音朗读' }).waitFor()
  await page.getByRole('button', { name: '关闭语音与文字设置' }).tap()
  await page.goBack()
  await say('伞是我后来撑坏的。')
  await expect.poll(() => page.locator('.chat-row').last().getByRole('button').count()).toBe(1)
  // Leaves time for a voice that starts late; checking at once could pass too early.
  await page.waitForTimeout(500)
  expect(await isHeard(page)).toBe(false)

  await quiet.last().tap()
  await speaking.waitFor()
  await service.fail({ path: '/media/creation-speech/*', does: 'refuse', status: 404 })
  await speaking.tap()
  // The notice soon goes away, so the tap that causes it is handed over to be run while the page
  // is watched.
  await seeInPassing(page, '朗读未完成，请点喇叭重试', () => quiet.last().tap())
})
