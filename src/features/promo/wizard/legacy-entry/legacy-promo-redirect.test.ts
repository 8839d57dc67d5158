/*
 * Runs the redirect on the real page host with a faked page loader, which can be made to fail for
 * the wizard. Each test begins on the legacy page and compares the paths in the page stack.
 */
import { beforeEach, expect, it } from 'vitest'
import { pageStack, relaunchPage, startPageHost } from '@/platform/page-host'
import { createLegacyPromoRedirect } from './legacy-promo-redirect'

const LEGACY = '/pages/trailer/photo-auth'
const WIZARD = 'pages/trailer/promo-creation'

let isBroken = false
beforeEach(async () => {
  isBroken = false
  const load = (route: string) => async () => {
    // The flag is read when a page loads, not when the host starts, so a test can still switch it.
    if (isBroken && route === WIZARD) throw new Error('no such file')
    return { default: {} }
  }
  startPageHost({ pages: load, hooks: {} })
  await relaunchPage(LEGACY)
})
const open = (): string[] => pageStack().map(({ fullPath }) => fullPath)

// The second row has a blank `workId`, so `novelId` steps in, trimmed to `w1`. In the third,
// `Create` isn't `create` and ends as `mine`.
it.each([
  [{ novelId: 'w1', source: 'create' }, 'workId=w1&novelVersionId=&source=create'],
  [{ workId: '  ', novelId: ' w1 ', novelVersionId: 'v 1' }, 'workId=w1&novelVersionId=v%201&source=mine'],
  [{ workId: 'w2', novelId: 'w1', source: 'Create' }, 'workId=w2&novelVersionId=&source=mine'],
  [{}, 'workId=&novelVersionId=&source=mine'],
])('leads with %o to the wizard', async (query, target) => {
  await createLegacyPromoRedirect().redirect(query)
  expect(open()).toEqual([`${WIZARD}?${target}`])
})

it('can be tried again, or left', async () => {
  const { failed, redirect, retry, back } = createLegacyPromoRedirect()
  isBroken = true
  await redirect({ workId: 'w1' })
  expect([failed.value, open()]).toEqual([true, [LEGACY.slice(1)]])
  isBroken = false
  await retry()
  expect([failed.value, open()]).toEqual([false, [`${WIZARD}?workId=w1&novelVersionId=&source=mine`]])
  await back()
  expect(open()).toEqual(['pages/me/mine-home?tab=novels'])
})
