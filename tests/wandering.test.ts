/*
 * Walks through the app at random and judges the state in which it comes to rest. A seed decides
 * the person, the first page, the steps and the pauses, and is also handed to the app's
 * `realLife`. What goes wrong during the walk is not judged: `wander` first asks the service for
 * its best mood and gives the page time to recover. A good walk returns an empty list, a bad one
 * the faults that remain, followed by its log.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { openApp, type OpenedApp } from './support/app'
import { createChance, seedsOr, type Chance } from './support/chance'
import { findFaults, listOffers } from './support/sight'

const STEPS = 25
/**
 * The last entry, `undefined`, opens the app with nobody signed in.
 */
const PEOPLE = ['linwan', 'heqingshan', 'suye', 'sangyu', 'chujian', undefined]
const STARTS = [
  'consume/home',
  'me/mine-home',
  'create/create-entry',
  'launch/conference',
  'social/messages',
  'me/settings',
]
/**
 * Texts that strain a layout or a check: 90 characters without a break, 64 Latin letters without a
 * space, a phone number, a bare zero, and an emoji that is several code points joined into one
 * sign.
 */
const WORDS = ['雨停了', '一条很长的话'.repeat(15), '13800010001', '0', 'NoSpacesAnywhere'.repeat(4), '😀👨‍👩‍👧']

/**
 * A returned string is added to the log behind the name of the step; a step without one is logged
 * by its name alone.
 */
type Step = (app: OpenedApp, chance: Chance) => Promise<string | void>

/** Says what was pressed, so that a walk can be followed by hand. */
const press: Step = async ({ page }, chance) => {
  const offer = chance.pick(await page.evaluate(listOffers))
  if (!offer) return 'nothing'
  // The tap comes first because `insertText` types into whatever has the focus.
  await page.touchscreen.tap(offer.x, offer.y)
  if (offer.isField) await page.keyboard.insertText(chance.pick(WORDS) ?? '')
  return offer.label
}

const steps: Record<string, Step> = {
  press,
  // The timer lets `evaluate` return before the navigation can destroy the context that it runs
  // in.
  back: ({ page }) => page.evaluate(() => void setTimeout(() => history.back())),
  escape: ({ page }) => page.keyboard.press('Escape'),
  reload: async ({ page }) => void (await page.reload()),
  leave: async ({ page }) => {
    for (const isHidden of [true, false]) {
      await page.evaluate((hidden) => {
        Object.defineProperty(document, 'hidden', { configurable: true, value: hidden })
        document.dispatchEvent(new Event('visibilitychange'))
      }, isHidden)
    }
  },
}
/**
 * 21 entries, drawn with equal chance: 16 in 21 are presses, 2 in 21 go back, and the other three
 * have 1 in 21 each.
 */
const ODDS = [...Array<string>(16).fill('press'), 'back', 'back', 'escape', 'reload', 'leave']

/** Going back from the first page leaves the app. */
async function returnToApp(page: Page): Promise<void> {
  const isOpen = () => document.querySelector('[data-route]:not([inert])') !== null
  // Either outcome ends the wait, since a step may have left the app or only changed its page. The
  // function is put in as text because the browser cannot see variables of this process.
  await page.waitForFunction(`location.href === 'about:blank' || (${isOpen.toString()})()`)
  if (page.url() === 'about:blank') await page.goForward()
  await page.waitForFunction(isOpen)
}

/** Gives what was wrong in the end, and the way that led there. */
async function wander(seed: number): Promise<string[]> {
  const chance = createChance(seed)
  const as = chance.pick(PEOPLE)
  const path = `/pages/${chance.pick(STARTS)}`
  const app = await openApp({ as, path, realLife: seed, pose: { keyboard: 'touch', wallet: 'pays' } })
  const { page, service } = app
  const way = [`${seed}: ${as ?? 'nobody'} at ${path}`]
  for (let step = 1; step <= STEPS; step += 1) {
    // Comes before every step, as the last one may have gone back past the first page and left
    // nothing to press.
    await returnToApp(page)
    const name = chance.pick(ODDS) ?? ''
    way.push(`${name} ${(await steps[name]?.(app, chance)) ?? ''}`)
    await page.waitForTimeout(chance.pick([30, 200, 600]) ?? 0)
  }
  await returnToApp(page)
  await service.call('PUT', '/dev/faults', { mood: 'best' })
  // Looks again every 200 ms for up to twenty seconds. Each look replaces the list, so a fault
  // that passes is forgotten and only what is left at the end counts.
  const deadlineMs = Date.now() + 20_000
  let faults = await page.evaluate(findFaults)
  while (faults.length > 0 && Date.now() < deadlineMs) {
    await page.waitForTimeout(200)
    faults = await page.evaluate(findFaults)
  }
  return faults.length > 0 ? [...faults, ...way] : []
}

it('lets people press anything anywhere', { timeout: 600_000 }, async () => {
  const seeds = [...seedsOr([1, 2, 3, 4])]
  // Four walks run at once, so nine seeds would go as 4, 4 and 1. `splice` empties the list, hence
  // the copy above. The first group with a fault ends the test.
  while (seeds.length > 0) expect((await Promise.all(seeds.splice(0, 4).map(wander))).flat()).toEqual([])
})
