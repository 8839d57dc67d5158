/*
 * Visits a shared page with an invitation code while one request is made to fail, then starts the
 * app again and expects the code to be reported and forgotten. The pages are served by the local
 * web build under the platform's address, by way of a route on the context.
 */
import { expect, it, onTestFinished } from 'vitest'
import { openContext, originOf } from './support/app'

/** Invitations count only on the platform's own pages. */
const PLATFORM = 'https://m.test.tavlo.example'
const CLICK = '/api/v1/points/rewards/referral-click'

it.each([
  ['its report', CLICK],
  ['a script', '/assets/common-'],
])('reports an invitation at the next start when %s got lost on the first visit', async (_what, lost) => {
  const context = await openContext()
  await context.route('**', async (route) => {
    const response = await route.fetch({ url: route.request().url().replace(PLATFORM, originOf('web')) })
    // The browser takes the page to be at the platform's address, so answers from elsewhere need
    // these headers to be readable with credentials.
    const allowed = { 'access-control-allow-origin': PLATFORM, 'access-control-allow-credentials': 'true' }
    await route.fulfill({ response, headers: { ...response.headers(), ...allowed } })
  })
  // Pictures may still be on their way.
  onTestFinished(() => context.unrouteAll({ behavior: 'ignoreErrors' }))
  const page = await context.newPage()
  const isLost = ({ href }: URL): boolean => href.includes(lost)
  // Playwright asks the route added last first, so this one wins over the catch-all above until it
  // is taken off again.
  await context.route(isLost, (route) => route.abort())
  const loss = page.waitForEvent('requestfailed', (request) => isLost(new URL(request.url())))
  await page.goto(`${PLATFORM}/pages/h5/share-page?t=drama&id=drama-umbrella&inv=218604913`)
  await loss
  await context.unroute(isLost)

  await page.goto('about:blank')
  const reported = page.waitForResponse((response) => response.url().endsWith(CLICK) && response.ok())
  await page.goto(`${PLATFORM}/#/pages/consume/search`)
  expect((await reported).request().postDataJSON()).toEqual({ code: '218604913' })
  await expect.poll(() => page.evaluate("localStorage.getItem('lumo.referral.tap')")).toBeNull()
})
