/*
 * Presses the controls of chosen pages in both builds and expects no faults. The addresses are put
 * in one list, the author's works and invitations first, then the buyer's orders, then the
 * remaining pages, and a number is a place in that list. Three walks run side by side, each with
 * its own two people, and share one array of numbers.
 */
import { expect, it } from 'vitest'
import { seedsOr } from './support/chance'
import { pressAll } from './support/control-presses'
import { readInvitationAddresses, readOrderAddresses, readWorkAddresses, restOfPages } from './support/page-addresses'
import { beginEvening } from './support/premiere-room'
import { openOtherPhone, openSignedIn, type Build } from './support/signed-in'

/** Each number stands for a page: `SEEDS=1-212` presses all there is. */
const PAGES = seedsOr([17, 45, 54, 128])

/** Takes one page after another, at a back end that nobody else changes. */
async function walk(build: Build, numbers: number[]): Promise<string[]> {
  const author = await openSignedIn(build, 'heqingshan')
  const buyer = await openSignedIn(build, 'linwan')
  const { premiereId } = await beginEvening(author, { dramaId: 'drama-stage-at-sixty', inSeconds: -3600 })
  const phone = await openOtherPhone(author, 'heqingshan')
  const works = [...(await readWorkAddresses(phone, premiereId)), ...(await readInvitationAddresses(phone))]
  const orders = await readOrderAddresses(await openOtherPhone(buyer, 'linwan'))
  // What developers look at needn't lead anywhere, and a browser has no scanner.
  const leftOut = build === 'phone' ? /_preview/ : /_preview|scan-code/
  const rest = restOfPages([...works, ...orders]).filter((address) => !leftOut.test(address))
  const addresses = [...works, ...orders, ...rest]
  const faults: string[] = []
  // `shift` takes the number away from the other walks at once, so no page is pressed twice.
  // Comparing with `undefined` keeps a 0 from ending the walk.
  for (let number = numbers.shift(); number !== undefined; number = numbers.shift()) {
    const address = addresses[number - 1]
    if (!address) continue
    // With 20 works, the author opens numbers 1 to 20, and the buyer all later ones.
    const isAuthors = number <= works.length
    const { page } = await openSignedIn(build, isAuthors ? 'heqingshan' : 'linwan', isAuthors ? author : buyer)
    faults.push(...(await pressAll(page, address)))
    await page.close()
  }
  return faults
}

it.each<Build>(['phone', 'web'])(
  'answers every press in the %s build',
  async (build) => {
    // The walks empty this array, so each build needs its own copy.
    const numbers = [...PAGES]
    const faults = await Promise.all([walk(build, numbers), walk(build, numbers), walk(build, numbers)])
    expect(faults.flat()).toEqual([])
  },
  60_000 + PAGES.length * 30_000,
)
