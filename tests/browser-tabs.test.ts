/*
 * Checks what tabs of one browser share: the signed-in account, the refreshing of its token and
 * the signing out. Tabs are tied together by `sameAs`, and some steps call the app's own modules
 * inside the page to reach the session that it really uses. The refreshes are counted over the
 * whole browser context, because it matters that there is one for all tabs and not which tab asks
 * for it.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { samplePeople } from '../service/people'
import { openApp, type OpenedApp } from './support/app'
import { startOwnServer } from './support/own-server'

const AUTHOR = samplePeople[0]?.userId

/** A guest who opens it is asked to sign in first. */
const TASKS = '/pages/me/points-tasks'

/**
 * Expects a guest on the sign-in page who hasn't agreed to the terms yet: the first button brings
 * up the question, and the second agrees and sends for the code. It returns only when the guest
 * has been led on to the wanted page.
 */
async function signIn({ page, service }: OpenedApp, phone: string): Promise<void> {
  await page.getByLabel('手机号', { exact: true }).fill(phone)
  await page.getByRole('button', { name: '获取验证码' }).tap()
  await page.getByRole('button', { name: '同意并获取验证码' }).tap()
  await page.getByText('秒后可重发').waitFor()
  await page.getByLabel('验证码', { exact: true }).fill(await service.readSmsCode(phone))
  await page.locator('button[type=submit]').tap()
  await expect.poll(() => page.url()).toContain(`#${TASKS}`)
}

it('leads a tab to the sign-in page when somebody else signs in in another', async () => {
  const one = await openApp({ build: 'web', path: TASKS })
  await signIn(one, '13900001111')
  const other = await openApp({ build: 'web', sameAs: one })
  await other.page.locator('[data-route]').first().waitFor()
  // The wanted page is encoded because it is itself a value in the query of another address.
  await other.page.evaluate(
    (hash) => (location.hash = hash),
    `/pages/auth/login?gate=1&redirect=${encodeURIComponent(TASKS)}`,
  )
  await signIn(other, '13900002222')
  await expect.poll(() => one.page.url()).toContain('/pages/auth/login?expired=1')
  expect(other.page.url()).toContain(`#${TASKS}`)
})

/** The status of the reply, or why there was none. */
async function ask(page: Page, path: string): Promise<unknown> {
  await page.locator('[data-route]').first().waitFor()
  // Kept as a string so that the import is resolved by the browser. The module is the one the app
  // has loaded, with the session of that tab. Any success counts as 200; a failure without a
  // status gives its code.
  return page.evaluate(`import('/src/api/consumer-auth.ts')
    .then(({ getConsumerApiClient }) => getConsumerApiClient().request('${path}'))
    .then((reply) => 200, (error) => error.status ?? error.code)`)
}

it('shares one sign-in and its refreshes among tabs, until one of them signs out', async () => {
  // The first visit to such a server may take longer than a start is given to open its page.
  // A tab that has just been opened doesn't know yet that the phone's clock is wrong.
  const guest = await openApp({ build: 'web', origin: await startOwnServer('web'), clockAhead: 24 * 60 })
  await guest.page.locator('[data-route]').first().waitFor({ timeout: 60_000 })
  const one = await openApp({ build: 'web', path: TASKS, sameAs: guest })
  await signIn(one, '13900003333')
  const { page: two } = await openApp({ path: TASKS, build: 'web', sameAs: one })
  const refreshes: string[] = []
  one.context.on('request', (request) => request.url().endsWith('/auth/refresh') && refreshes.push(request.url()))
  expect(await ask(two, '/api/v1/auth/me')).toBe(200)
  // The second tab was answered without a refresh of its own, so it already had a usable token.
  expect(refreshes).toEqual([])

  await one.service.call('POST', '/dev/access-tokens', { lifetimeSeconds: 900 })
  // Both tabs ask at the same moment, which is when two refreshes would most easily happen. Both
  // must get their answer, yet only one refresh may be sent.
  expect(await Promise.all([one.page, two].map((page) => ask(page, '/api/v1/auth/me')))).toEqual([200, 200])
  expect(refreshes).toHaveLength(1)

  await one.page.evaluate(
    `import('/src/features/account/complete-sign-in.ts').then((account) => account.logoutAndResetAccount())`,
  )
  const readToken = "import('/src/api/consumer-auth.ts').then((auth) => auth.getConsumerSession().getAccessToken())"
  // The other tab learns of the signing out with some delay. After that its requests are refused,
  // while a guest can still read a profile.
  await expect.poll(() => two.evaluate(readToken)).toBeFalsy()
  expect(await ask(two, '/api/v1/auth/me')).toBe(401)
  expect(await ask(guest.page, `/api/v1/profiles/${AUTHOR}`)).toBe(200)
})
