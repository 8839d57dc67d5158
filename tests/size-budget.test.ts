/*
 * Holds the weight of the scripts that a first visit loads against fixed limits, for the phone and
 * the web build. The measuring is done by the bench helpers, which get a fresh context, an address
 * and the moment at which to stop. The second test sets no number of its own but compares pages
 * with one another.
 */
import { expect, it } from 'vitest'
import { WELCOMED_TODAY } from '../bench/first-page'
import { measureFirstScripts, measureScripts } from '../bench/first-scripts'
import { LIMITS } from '../bench/limits'
import { openContext, originOf } from './support/app'

it.each([
  ['phone', 'page', LIMITS.firstPageKilobytes],
  ['phone', 'video', LIMITS.firstVideoKilobytes],
  ['web', 'page', LIMITS.firstPageKilobytes],
] as const)('asks for little before the first %s %s', async (build, until, limit) => {
  const context = await openContext()
  if (until === 'video') await context.addInitScript(WELCOMED_TODAY)
  const kilobytes = await measureFirstScripts(context, originOf(build), until)
  // A measurement that caught no script would give 0 and pass the limit unnoticed.
  expect(kilobytes).toBeGreaterThan(0)
  expect(kilobytes).toBeLessThanOrEqual(limit)
})

it('opens an invitation with no more than the page of a shared work needs', async () => {
  const measure = async (page: string, until: string) =>
    measureScripts(await openContext(), `${originOf('web')}/#/pages/${page}`, until)
  // Gives false until a button is there on a page that isn't inert, and then a time in
  // milliseconds.
  const hasButton = `document.querySelector('.page:not([inert]) button') && performance.now()`
  // The letter is written while its cover is looked at.
  const showsCover = `performance.getEntriesByType('resource').find(({ name }) => /cover.*webp/.test(name))?.startTime`
  const work = await measure('h5/share-page?t=drama&id=drama-umbrella', hasButton)
  const letter = await measure('launch/launch-watch-reserve-h5?premiereId=premiere-1&sig=a', showsCover)
  const support = await measure('launch/support-h5?premiereId=premiere-1&sig=a', hasButton)
  // The heavier of the two invitations counts, so both stay within the shared work.
  expect(Math.max(letter, support)).toBeLessThanOrEqual(work)
})
