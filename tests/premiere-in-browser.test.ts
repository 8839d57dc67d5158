/*
 * A guest opens a running premiere in the web build, enters the room and signs in from there.
 * Listeners then follow the requests to `/live-snapshot` while the evening is set to 20 events a
 * second, and the totals bound how hard the page reads. A comment made afterwards still has to
 * reach the list.
 */
import type { Request } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp } from './support/app'
import { signIn } from './support/create-tab'
import { beginEvening, enterRoom } from './support/premiere-room'

const isState = (request: Request): boolean => request.url().includes('/live-snapshot')

it('lets a guest sign in to a premiere, and follows it calmly while 20 things happen in a second', async () => {
  const app = await openApp({ build: 'web', path: '/pages/h5/premiere-live-share' })
  const { page } = app
  const evening = await beginEvening(app, { inSeconds: -12 })
  await page.locator('[data-route]').first().waitFor()
  await enterRoom(app, evening)
  await page.getByRole('button', { name: '去登录' }).tap()
  await signIn(app, '13900004444')
  await page.getByRole('dialog', { name: '欢迎积分' }).getByRole('button', { name: '知道了' }).tap()
  await page.getByText('首映礼现场').first().waitFor()

  const open = new Set<Request>()
  const counts = { reads: 0, atOnce: 0 }
  page.on('request', (request) => {
    if (!isState(request)) return
    open.add(request)
    counts.reads += 1
    // The set holds reads that have begun and not finished, so one sent before its forerunner is
    // through raises the peak to 2.
    counts.atOnce = Math.max(counts.atOnce, open.size)
  })
  page.on('requestfinished', (request) => open.delete(request))
  await evening.change({ eventsPerSecond: 20 })
  await page.waitForTimeout(8000)
  await evening.change({ eventsPerSecond: 0 })
  expect(counts.atOnce).toBe(1)
  // Eight seconds at that rate are about 160 events, so a read for each would go far beyond this.
  expect(counts.reads).toBeLessThan(15)
  await evening.change({ comment: '刚刚说的' })
  await page.getByRole('button', { name: '评论', exact: true }).tap()
  await page.getByText('刚刚说的').waitFor()
})
