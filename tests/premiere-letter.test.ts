/*
 * Draws the invitation letter in a real browser at three screen sizes and compares the resulting
 * files, then measures where the letter lies on a phone's reservation screen. The first test runs
 * a script inside the development page and brings back only a line of text with the size and a
 * digest. The second goes by the boxes of the letter and the button below it.
 */
import { expect, it } from 'vitest'
import { developmentOrigin, openApp, openContext } from './support/app'

// The coarsest comes first: a browser keeps the letters that it has once drawn finely.
const SCREENS = [
  { width: 360, height: 640, deviceScaleFactor: 1 },
  { width: 390, height: 844, deviceScaleFactor: 3 },
  { width: 412, height: 915, deviceScaleFactor: 2.625 },
]

/** Runs in the browser. */
const DRAW = `import('/src/features/launch/invite/letter/draw-letter.ts').then(async ({ renderInvitationPage }) => {
  const path = await renderInvitationPage(1, {
    dramaTitle: '旧书店不打烊👨‍👩‍👧，以及一封写了三十年的信',
    slotText: '2026-12-27 20:00', tier: 'family', inviterName: 'Alexandra 小满🌙',
  })
  const file = await (await fetch(path)).blob()
  const { width, height } = await createImageBitmap(file)
  const digest = await crypto.subtle.digest('SHA-256', await file.arrayBuffer())
  return [width, height, new Uint8Array(digest).join()].join(' ')
})`

it('saves the same letter on every phone', async () => {
  const { page, context } = await openApp({ origin: developmentOrigin(), file: 'dev/photos/index.html' })
  const screen = await context.newCDPSession(page)
  // Equal lines of text collapse in a set, so three drawings that match to the byte leave a single
  // entry.
  const letters = new Set<unknown>()
  const draw = () => page.evaluate<string>(DRAW)
  for (const metrics of SCREENS) {
    await screen.send('Emulation.setDeviceMetricsOverride', { ...metrics, mobile: true })
    // On a busy machine the first one may take longer than anybody would wait.
    letters.add(await draw().catch(draw).catch(draw))
  }
  // The size is fixed and the digest is left open: the drawing may change, as long as it changes
  // alike on each screen.
  expect([...letters]).toEqual([expect.stringMatching(/^861 1740 /)])
})

it.each([
  ['keeps all of the letter in sight when a notice comes above it', { width: 390, height: 844 }, 'all of it'],
  ['fills the width of a small phone with the letter', { width: 360, height: 640 }, 'full width'],
])('%s', async (_, size, expected) => {
  const page = await (await openContext(size)).newPage()
  await page.goto(`${developmentOrigin()}/dev/screens/phone.html?phone=ios&screen=WatchReservationScreen&state=begun`)
  await page.getByText('首映礼已经开始，不能再预约了').waitFor()
  const letter = (await page.locator('.letter').boundingBox()) ?? { y: 0, width: 0, height: 0 }
  const button = (await page.getByRole('button', { name: '已有票券，去入场' }).boundingBox()) ?? { y: 0, width: 0 }
  // A letter at y 100 that is 500 high ends at 600, which is whole above a button at 620. Only
  // when it reaches below the button's top does its width decide.
  const isWhole = letter.y + letter.height <= button.y
  expect(isWhole ? 'all of it' : letter.width === button.width ? 'full width' : 'neither').toBe(expected)
})
