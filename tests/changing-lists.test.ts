/*
 * Loads long lists page by page against the test server and checks that each entry shows once and
 * that rows keep their place on screen. Each entry of the table feeds the same test: the first
 * page loads, the list is disturbed by a change on another phone or by one refused request, and
 * loading goes on until the row count equals what the server lists. Then the page is left and
 * opened again to compare positions. Two further tests use the list of fans alone, for a follow
 * far down and for a tap during a reread.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { findSamplePerson } from '../service/people'
import { openApp, type OpenedApp } from './support/app'
import { openOtherPhone } from './support/signed-in'

interface ChangingList {
  as: string
  path: string
  /** Each row is told from the others by its label or its text. */
  rows: string
  /** Where the server lists the same. */
  source: string
  /** Rows that can't be told from others. */
  isAlike?(item: object): boolean
  /** Who comes meanwhile isn't missing below: they stand at the top after the next refresh. */
  newcomer?: string
  /** What happens after the first page has come. Without it the server forgets where that ended. */
  change?(app: OpenedApp): Promise<unknown>
}

const LISTS: Record<string, ChangingList> = {
  'people who follow somebody, when one more does': {
    as: 'linwan',
    path: '/pages/social/relationship-center?tab=fans',
    rows: '[aria-label^="查看"]',
    source: 'relationships?tab=fans&pageSize=100',
    newcomer: '初见',
    // The new fan comes after the first page has loaded and moves the others down by one. With
    // pages of 20, the 20th would come again as the 21st if the second page were simply added.
    async change(app) {
      const fan = await openOtherPhone(app, 'chujian')
      await fan.make('relationships/follow', { targetUserId: findSamplePerson('linwan')?.userId })
    },
  },
  'people who want to be friends, when one was accepted on another phone': {
    as: 'linwan',
    path: '/pages/social/add-friend-requests',
    rows: '[aria-label^="查看"]',
    source: 'friend-requests?state=pending&direction=incoming&pageSize=100',
    // Accepting takes an entry out of the pending list, so those behind it move up. With pages of
    // 20, the former 21st could become the 20th and be skipped by a plain request for page two.
    async change(app) {
      const phone = await openOtherPhone(app, 'linwan')
      const requestId = await phone.findId('friend-requests?state=pending&direction=incoming', 'requestId')
      await phone.make('friend-requests/accept', { requestId })
    },
  },
  'what somebody has watched, when the server forgets where the list ended': {
    as: 'heqingshan',
    path: '/pages/me/history-center',
    rows: '.activity-row:enabled',
    source: 'history?limit=100',
    // The selector above takes enabled rows only, so the expected entries must leave out the same
    // ones. The quotes matter: "unavailable" does not contain "available" with a quote directly
    // before it.
    isAlike: (entry) => !JSON.stringify(entry).includes('"available"'),
  },
  'where points came from, when the server forgets where the list ended': {
    as: 'linwan',
    path: '/pages/me/points-center',
    rows: '#points-records li button',
    source: 'points/ledger?kind=increase&category=all&includeFailedPurchases=true&pageSize=100',
  },
}

const settled = (page: Page) => page.locator('.page-stack:not(.is-changing)').waitFor()

it.each(Object.entries(LISTS))('shows everything once, and stays where it is: %s', async (_name, list) => {
  const app = await openApp({ as: list.as, path: list.path })
  const { page } = app
  const rows = page.locator(`.page:not([inert]) ${list.rows}`)
  const more = page.locator('.page:not([inert])').getByRole('button', { name: '加载更多' })
  await rows.first().waitFor()
  await expect.poll(() => rows.count()).toBeGreaterThan(15)
  await list.change?.(app)

  const reply = (await (await openOtherPhone(app, list.as)).read(list.source)) as { items: object[] }
  // The check for the key is needed: where a list has no newcomer, an entry without a displayName
  // would compare undefined with undefined and be dropped.
  const isNew = (item: object): boolean => 'displayName' in item && item.displayName === list.newcomer
  const items = reply.items.filter((item) => !list.isAlike?.(item) && !isNew(item))
  const [path = ''] = list.source.split('?')
  // Set after the other phone has read the list, since that read would use up the single refusal.
  // The query is cut off first: "history?limit=100" becomes /api/v1/history.
  if (!list.change) await app.service.fail({ path: `/api/v1/${path}`, does: 'refuse', status: 410, times: 1 })
  // Each round taps for more if the button can be tapped, and a missing button counts as no. The
  // number must match exactly, so a surplus row fails here too.
  await expect
    .poll(async () => {
      if (await more.isEnabled({ timeout: 100 }).catch(() => false)) await more.tap()
      return rows.count()
    })
    .toBe(items.length)
  // The count alone would miss one row shown twice while another is absent: 40 rows could then
  // hold only 39 different labels.
  const told = await rows.evaluateAll((all) => all.map((row) => row.getAttribute('aria-label') ?? row.textContent))
  expect(new Set(told).size).toBe(items.length)

  // A row near the end can only be in its old place if the later pages are still there after
  // coming back.
  const far = rows.nth(items.length - 4)
  await far.scrollIntoViewIfNeeded()
  const place = await far.boundingBox()
  await page.evaluate(() => (location.hash = '/pages/me/settings'))
  await settled(page)
  await expect.poll(() => rows.count()).toBe(0)
  await page.goBack()
  await settled(page)
  await page.waitForLoadState('networkidle')
  // Measured once the network is quiet, so that a refresh on return has had its chance to move the
  // row.
  expect([await rows.count(), await far.boundingBox()]).toEqual([items.length, place])
  if (!list.newcomer) return
  await page.getByRole('tab', { name: '关注' }).tap()
  await page.getByRole('tab', { name: '粉丝' }).tap()
  await expect.poll(() => rows.first().getAttribute('aria-label')).toContain(list.newcomer)
})

it('leaves whoever follows somebody far down where they are', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: '/pages/social/relationship-center?tab=fans' })
  const people = page.locator('.page:not([inert]) .person-action-row')
  await people.nth(19).waitFor()
  await page.getByRole('button', { name: '加载更多' }).tap()
  await people.nth(39).waitFor()
  const fan = people.filter({ hasText: '回关' }).last()
  // The name is noted before the tap, because the locator above looks for the follow-back text and
  // would find another row once this one has changed.
  const name = (await fan.getByRole('button').first().getAttribute('aria-label')) ?? ''
  const row = people.filter({ has: page.getByRole('button', { name, exact: true }) })
  await row.scrollIntoViewIfNeeded()
  const place = await row.boundingBox()
  await service.fail({ path: '/api/v1/relationships', does: 'answer-late', delayMs: 300, times: 2 })
  await row.getByRole('button', { name: '回关' }).tap()
  await row.getByRole('button', { name: '私信' }).waitFor()
  await page.waitForLoadState('networkidle')
  expect([(await people.count()) >= 40, await row.boundingBox()]).toEqual([true, place])
})

it('brings more people at once to whoever taps for them while the list is read again', async () => {
  const { page, service } = await openApp({ as: 'linwan', path: '/pages/social/relationship-center?tab=fans' })
  const people = page.locator('.page:not([inert]) .person-action-row')
  await people.nth(19).waitFor()
  // Filled from here on, so the first load isn't in it. The follow itself has a longer pathname
  // and isn't noted either.
  const pages: (string | null)[] = []
  page.on('request', (request) => {
    const { pathname, searchParams } = new URL(request.url())
    if (pathname === '/api/v1/relationships') pages.push(searchParams.get('page'))
  })
  // The reread that the follow sets off never gets its answer. Page 2 must be asked for
  // regardless, and page 1 once more after it, which gives 1, 2, 1.
  await service.fail({ path: '/api/v1/relationships', does: 'hang', times: 1 })
  await people.filter({ hasText: '回关' }).last().getByRole('button', { name: '回关' }).tap()
  await expect.poll(() => pages).toEqual(['1'])
  await page.getByRole('button', { name: '加载更多' }).tap()
  await people.nth(39).waitFor()
  await expect.poll(() => pages.slice(0, 3)).toEqual(['1', '2', '1'])
})
