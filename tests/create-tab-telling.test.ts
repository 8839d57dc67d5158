import { expect, it } from 'vitest'
import { openTelling, type Telling } from './support/telling'

const ANSWERED = ['讲述', expect.stringMatching(/^记者：.{9}/)]
const UNSENT = '讲述 [重试 删除]'
const SLOW = { timeout: 45_000 }

/** Ends the app in the moment in which it has written down how far a message is. */
const KILL = (step: string): void => {
  if (sessionStorage.getItem('killed')) return
  const write = Storage.prototype.setItem
  let isDead = false
  Storage.prototype.setItem = function (key, value) {
    if (isDead) return
    write.call(this, key, value)
    if (!key.startsWith('lumo.createChat.voiceOutbox') || !value.includes(step)) return
    write.call(sessionStorage, 'killed', 'yes')
    isDead = true
    window.fetch = () => new Promise(() => undefined)
    // What the phone itself writes is finished.
    setTimeout(() => location.reload(), 400)
  }
}

it.each([
  ['recorded', 'android', '"stage":"recorded"'],
  ['recorded', 'ios', '"stage":"recorded"'],
  ['kept', 'harmony', '"stage":"delivering"'],
  ['registered', 'ios', '"inputTicket"'],
  ['sent', 'android', '"dispatchAttempted":true'],
  ['sent', 'harmony', '"dispatchAttempted":true'],
  ['answered', 'android', '"stage":"awaiting-history"'],
  ['answered', 'ios', '"stage":"awaiting-history"'],
] as const)('has one message, or offers to send it, when the app is killed once it is %s (%s)', async (_, phone, step) => {
  const telling = await openTelling({ phone })
  await telling.page.evaluate(KILL, step)
  await telling.tell()
  await telling.send.tap()
  await telling.page.waitForFunction(() => sessionStorage.getItem('killed') && document.querySelector('.voice-bubble'))
  await expectOneMessage(telling)
})

async function expectOneMessage({ page, rows, heard }: Telling): Promise<void> {
  const answered = expect.poll(() => rows(2), SLOW)
  await expect.poll(async () => (await rows(2)).some((row) => row === UNSENT || /^记者：.{9}/.test(row)), SLOW).toBe(true)
  if ((await rows(1))[0] === UNSENT) await page.getByRole('button', { name: '重试' }).tap()
  await answered.toEqual(ANSWERED)
  expect(await heard()).toHaveLength(1)
  await page.reload()
  await expect.poll(() => rows(2), SLOW).toEqual(ANSWERED)
  expect(await heard()).toHaveLength(1)
}
