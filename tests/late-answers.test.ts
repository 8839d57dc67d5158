/*
 * Starts an action whose answer comes late, leaves for a story, and checks that the answer then
 * neither shows a toast nor opens a page there. Each `Control` says where the action is, what to
 * press and which call ends it. The order is strict: the delay begins when the page is ready, the
 * leaving happens before the answer, and the notes begin once the story is open. Where the action
 * leaves a trace, the test goes back to find it.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { findSamplePerson } from '../service/people'
import { openApp, type OpenedApp } from './support/app'
import { beginEvening } from './support/premiere-room'

declare global {
  interface Window {
    /**
     * Lives in the page, where the observer fills it and the test reads it at the end.
     */
    disturbances: string[]
  }
}

const MESSAGES = '/pages/social/messages'
const STORY = '/pages/consume/novel-read-content?releaseId=story-umbrella'

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true }).last()
/**
 * A new hash leaves the running app and its open requests alone, whereas a reload would cut off
 * the very answer that is awaited.
 */
const goTo = (page: Page, address: string): Promise<void> =>
  page.evaluate((next) => void (location.hash = next), address)
/**
 * Routes are marked without the leading slash and the query:
 * `/pages/consume/novel-read-content?releaseId=story-umbrella` becomes
 * `pages/consume/novel-read-content`.
 */
const isOn = (page: Page, address: string): Promise<void> =>
  page.locator(`[data-route="${address.slice(1).split('?')[0]}"]:not([inert])`).waitFor()

/** From now on the page notes each toast, and each other page that opens. */
const noteDisturbances = (page: Page): Promise<void> =>
  page.evaluate(() => {
    window.disturbances = []
    const findRoute = () =>
      [...document.querySelectorAll<HTMLElement>('[data-route]:not([inert])')].at(-1)?.dataset.route
    // The page open at this moment is the one that counts as undisturbed, so the story must be in
    // front before this runs.
    const route = findRoute()
    new MutationObserver(() => {
      const toast = document.querySelector('.toast')?.textContent
      const now = findRoute()
      // One toast may be noted several times, as each change in the document looks again. The test
      // asks only for an empty list.
      if (toast) window.disturbances.push(toast)
      if (now && now !== route) window.disturbances.push(now)
    }).observe(document.body, { subtree: true, childList: true, attributes: true, characterData: true })
  })

interface Control {
  as: string
  /** Where it is. */
  find(app: OpenedApp): string | Promise<string>
  /**
   * In order. The first must already be on the page, as it is awaited before the delay is set.
   */
  presses: (string | RegExp)[]
  /** The last call that it makes. */
  call: RegExp
  /** What its page says afterwards. */
  done?: string
}

it.each<[string, Control]>([
  [
    'a promo video is handed in',
    {
      as: 'heqingshan',
      find: () => '/pages/trailer/trailer-share?assetId=film-promo-sample-delivered',
      presses: ['提交审核并发布'],
      call: /^POST .*\/submit$/,
      done: '，审核期间暂不可修改',
    },
  ],
  [
    'a seat is reserved',
    {
      as: 'xiaoman',
      async find(app) {
        // The premiere begins in an hour, and the person holds no ticket yet, so there is still a
        // seat to reserve.
        const order = { tickets: 'none', inSeconds: 3600, dramaId: 'drama-night-train' } as const
        const { premiereId } = await beginEvening(app, order)
        return `/pages/launch/premiere-drama-detail?premiereId=${premiereId}`
      },
      presses: ['预约观礼'],
      call: /^POST .*\/reservations$/,
      done: '等待检票',
    },
  ],
  [
    'somebody is blocked',
    {
      as: 'linwan',
      find: () => `/pages/consume/user-profile?userId=${findSamplePerson('chujian')?.userId}`,
      presses: ['更多操作', '拉黑用户', '拉黑'],
      call: /^PUT .*\/blacklist\//,
      done: '你已拉黑对方',
    },
  ],
  [
    'a name is saved',
    {
      as: 'linwan',
      find: () => '/pages/me/profile-edit',
      presses: [/^名字/, '完成', '保存资料'],
      call: /^PUT .*\/profiles\//,
      done: '林晚晚',
    },
  ],
  [
    'a shared work is looked up',
    {
      as: 'linwan',
      async find({ page }) {
        // The thread's address isn't known beforehand. It is read off after opening the chat from
        // the list of messages, where the test has started.
        await button(page, /^月亮邮递员/).tap()
        await isOn(page, '/pages/social/chat-thread')
        return page.url().split('#')[1] ?? ''
      },
      presses: ['查看雨停之前别回头'],
      call: /^GET .*\/releases\/drama-umbrella/,
    },
  ],
])('leaves alone whoever has gone on while %s', async (_name, control) => {
  const { as, find, presses, call, done } = control
  const app = await openApp({ as, path: MESSAGES })
  const { page, service } = app
  await isOn(page, MESSAGES)
  const address = await find(app)
  await goTo(page, address)
  await isOn(page, address)
  await button(page, presses[0] ?? '').waitFor()
  // The three seconds must suffice for the presses, the way to the story and the start of the
  // notes.
  await service.fail({ path: '/api/*', does: 'answer-late', delayMs: 3000 })
  const isItsCall = (method: string, url: string) => call.test(`${method} ${new URL(url).pathname}`)
  // The wait is set up before the presses, so the answer can't slip by.
  const answered = page.waitForResponse((response) => isItsCall(response.request().method(), response.url()))
  for (const name of presses) {
    // The name has to be filled in before 完成 closes its field.
    if (name === '完成') await page.getByLabel('名字', { exact: true }).fill('林晚晚')
    await button(page, name).tap()
  }
  await goTo(page, STORY)
  await isOn(page, STORY)
  await noteDisturbances(page)
  await answered
  await service.clearFaults()
  // A page that is opened by the answer comes right after it.
  await page.waitForTimeout(500)
  expect(await page.evaluate(() => window.disturbances)).toEqual([])
  // Looking up a work has no `done`, so there is nothing to go back for.
  if (!done) return
  // Silence alone could also mean that nothing was done, so the page is opened again to see the
  // result.
  await goTo(page, address)
  await page.getByText(done).last().waitFor()
})
