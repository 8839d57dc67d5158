/*
 * Runs the app in an old Chromium through a film, a story and a message, and checks the notice for
 * browsers that are older still. The old phone is driven by expressions in text form, which
 * waitFor repeats until they hold.
 */
import { expect, it } from 'vitest'
import { WELCOMED_TODAY } from '../bench/first-page'
import { openContext, originOf } from './support/app'
import { openOldPhone } from './support/old-phone'
import { WATCHED } from './support/watching'

const WATCHED_FILM = `document.querySelector('${WATCHED}')`

it.runIf(process.platform === 'linux' && process.arch === 'x64')(
  'plays a film, opens a story and takes a text for the interviewer in a Chromium of 2021',
  async () => {
    const phone = await openOldPhone(`${originOf('phone')}/?as=linwan`, WELCOMED_TODAY)
    // While there is no film yet, the comparison is undefined > 0.2, which is false, so the wait
    // goes on.
    await phone.waitFor(`${WATCHED_FILM}?.currentTime > 0.2`)
    await phone.tap('.page:not([inert]) .card-frame:not([inert])')
    await phone.waitFor(`${WATCHED_FILM}.paused`)

    await phone.read(`location.hash = '/pages/consume/novel-read-content?releaseId=story-umbrella'`)
    // The height is 0 until the text is laid out, and 0 does not end the wait.
    await phone.waitFor(`document.querySelector('.reader-typeset p')?.getBoundingClientRect().height`)

    await phone.read(`location.hash = '/pages/create/create-entry'`)
    await phone.tap('[aria-label="切换到文本输入"]')
    await phone.waitFor(`document.activeElement.matches('[aria-label="输入消息"]')`)
    await phone.type('外婆教我包粽子')
    await phone.tap('[aria-label="发送"]')
    await expect.poll(() => phone.read(`document.querySelector('.chat-list').innerText`)).toContain('外婆教我包粽子')
  },
)

it('tells people with a still older one what to do', async () => {
  const context = await openContext()
  // Every question about a CSS feature is answered with no. This has to be in place before the
  // page loads and asks.
  await context.addInitScript(() => (CSS.supports = () => false))
  const page = await context.newPage()
  await page.goto(originOf('phone'))
  // A tap would hit whatever lies over it.
  const tap = page.getByText('请更新系统后再试').tap({ trial: true })
  await expect(tap).resolves.toBeUndefined()
})
