/*
 * Follows one told recording through the interruptions that playing it may meet: the spoken
 * answer, a pause, a typed message, a phone call and a new recording. The steps build on each
 * other, since each starts from the position that the one before has left. Two signs are read: the
 * label of the bubble for what the page believes, and the time of the posed phone's reader for
 * what is heard.
 */
import { expect, it } from 'vitest'
import { chatOn } from './support/create-tab'
import { openTelling } from './support/telling'

it.each(['android', 'ios'] as const)(
  'answers aloud, and lets people hear what they have told, on %s',
  async (phone) => {
    const app = await openTelling({ phone, pose: { take: '40' } })
    const { page, record, send, tell, service } = app
    // Gives -1 when there is no voice, which also keeps a poll for a later position waiting.
    const voiceAt = () => page.evaluate(() => window.posedPhone?.readerVoice?.timeMs() ?? -1)
    // Waits for a time that is neither missing nor 0 and returns that first value. Playing from
    // the start would show up as a small number, while going on after a pause gives more than 600.
    const firstHeardAt = async () =>
      (await page.waitForFunction(() => window.posedPhone?.readerVoice?.timeMs())).jsonValue()
    const answer = page.getByRole('button', { name: '停止朗读本条消息' })
    const told = page.locator('.voice-bubble__body').last()
    const labelOfTold = () => told.getAttribute('aria-label')
    await tell()
    await send.tap()
    await answer.waitFor()

    // One voice at a time.
    await expect.poll(() => told.getAttribute('aria-disabled'), { timeout: 20_000 }).toBe('false')
    await told.tap()
    await expect.poll(labelOfTold).toBe('暂停这段讲述')
    expect(await answer.count()).toBe(0)

    // It goes on where it was paused.
    await expect.poll(voiceAt).toBeGreaterThan(600)
    await told.tap()
    expect(await voiceAt()).toBe(-1)
    await told.tap()
    expect(await firstHeardAt()).toBeGreaterThan(600)

    // Neither a text nor its reply ends it.
    const { say, rows } = chatOn(app)
    await say('她还爱喝茶。')
    // At least nine characters are asked of the reply, so its first few do not count as an answer.
    await expect.poll(() => rows(2)).toEqual(['我：她还爱喝茶。', expect.stringMatching(/^记者：.{9}/)])
    expect(await labelOfTold()).toBe('暂停这段讲述')
    await page.getByRole('button', { name: '切换到录音模式' }).tap()

    // After a call nothing is left of the file, and its address has expired.
    await page.evaluate(() => window.posedPhone?.readerVoice?.disturb('call'))
    await expect.poll(labelOfTold).toMatch(/^继续播放/)
    // Set before the tap, so that playing on has to cope with an address that no longer serves,
    // and still begin beyond 600 ms.
    await service.fail({ path: '/media/voices/*', does: 'expire' })
    await told.tap()
    expect(await firstHeardAt()).toBeGreaterThan(600)

    await record.tap()
    await expect.poll(voiceAt).toBe(-1)
  },
)
