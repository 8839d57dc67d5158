import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { digest, medium } from '../../workbench/records/test-records'
import { operation } from '../../workbench/tiles/test-stage'
import { libraryPage, openPreparation, ShownPicture, stateOf } from './test-preparation'

beforeEach(() => void vi.stubGlobal('Image', ShownPicture))
// The snapshot test replaces Date; without this its clock would stay on for whatever runs after
// it.
afterEach(() => void vi.useRealTimers())

/**
 * The code under test tells failures apart by status: 410 for a forgotten cursor, 403 for a lost
 * production, 500 for a plain failure.
 */
const refusal = (status: number) => Object.assign(new Error('refused'), { status })

it('reads three pictures at a time, and first those of the row on the screen', async () => {
  let [running, most] = [0, 0]
  const { preparation, askedFor } = openPreparation({
    candidateImage: async () => {
      most = Math.max(most, (running += 1))
      // Keeps each request open for a turn of the event loop, so that requests overlap and "most"
      // shows how many ran together.
      await new Promise((resolve) => setTimeout(resolve))
      running -= 1
      return 'picture'
    },
  })
  const ids = Array.from({ length: 12 }, (_, at) => `prop-${at}`)
  preparation.observe(stateOf(Object.fromEntries(ids.map((id) => [id, {}]))))
  // Not awaited yet: eleven rows must already be queued in the background when the twelfth is
  // asked for.
  const ahead = preparation.prepareDisplay(ids.slice(0, 11), true)
  await preparation.prepareDisplay(['prop-11'])
  // At two pictures a row, a queue in plain order would reach this row at index 22. Being among
  // the first six shows that it went ahead of waiting ones.
  expect(askedFor('candidateImage').indexOf('prop-11')).toBeLessThan(6)
  expect(preparation.displayReady()).toBe(false)
  await ahead
  expect([preparation.displayReady(), most]).toEqual([true, 3])
})

it('offers what was taken first, then what was drawn last, then the library and the story', async () => {
  const { preparation, keys } = openPreparation({ candidates: () => libraryPage(['other', 'taken']) })
  const drawn = [operation('early', ['a']), operation('late', ['a', 'b'])]
  const review = { package_ref: 'package', item_ref: 'row-umbrella', subject_digest: 'd' }
  const subject = { kind: 'prop' as const, definition: '一把旧伞', media: [medium('main')] }
  preparation.observe({
    ...stateOf({ umbrella: { selected: 'taken' } }, { operations: drawn }),
    reviews: [{ ...review, subject }],
  })
  await preparation.prepareDisplay()
  // Later operations come first, and within one operation the last result does: "late" gives b
  // before a, then "early" follows.
  const results = ['result-late-set-late-b', 'result-late-set-late-a', 'result-early-set-early-a']
  const first = [`selected-taken-${digest('a')}`, ...results]
  expect(keys('umbrella')).toEqual(first)
  expect(preparation.context('umbrella')).toMatchObject({ more: true, selected: { displayImage: 'taken:preview' } })
  // Four tiles filled the first row, so the library and the story come with this call. "taken" is
  // in the library as well, but isn't shown twice.
  await preparation.more('umbrella')
  expect(keys('umbrella')).toEqual([...first, 'library-other', 'review-row-umbrella'])
  expect(preparation.context('umbrella')?.more).toBe(false)
})

it('stops at a list that turns in a circle, and keeps what is shown', async () => {
  // The second page names the very cursor it was read with, so following it would never end. That
  // page is refused as a whole, and "e" doesn't appear.
  const pages = [libraryPage(['a', 'b', 'c', 'd'], 'second'), libraryPage(['e'], 'second')]
  const { preparation, keys } = openPreparation({ candidates: () => pages.shift() })
  preparation.observe(stateOf({ umbrella: {} }))
  await preparation.prepareDisplay()
  await preparation.more('umbrella')
  expect(preparation.context('umbrella')?.moreState).toBe('failed')
  expect(keys('umbrella')).toHaveLength(4)
})

it('reads the candidates from the top when the server has forgotten where they ended', async () => {
  let first = libraryPage(['a', 'b', 'c', 'd'], 'old')
  const { preparation, keys } = openPreparation({
    candidates(_id: string, cursor: string | null) {
      if (cursor === 'old') throw refusal(410)
      return cursor ? libraryPage(['d', 'e']) : first
    },
  })
  preparation.observe(stateOf({ umbrella: {} }))
  await preparation.prepareDisplay()
  // The top of the list has moved meanwhile. "old" is refused, reading starts over with new, a, b,
  // c, and "next" brings d and e. Of these six, the four shown keep their places, and new and e
  // are added behind them.
  first = libraryPage(['new', 'a', 'b', 'c'], 'next')
  await preparation.more('umbrella')
  expect(keys('umbrella')).toEqual(['a', 'b', 'c', 'd', 'new', 'e'].map((id) => `library-${id}`))
  expect(preparation.context('umbrella')).toMatchObject({ more: false, moreState: null })
})

it('begins anew only with what has changed, and shows the old row until then', async () => {
  const { preparation, page, keys, askedFor } = openPreparation()
  const needed = { umbrella: { dependencies: ['station'] }, station: {}, letter: {} }
  preparation.observe(stateOf(needed))
  await preparation.prepareDisplay()
  await preparation.prepare()
  page.changes = 0
  // An equal state in a new object must not count as a change.
  preparation.observe(stateOf(needed))
  expect(page.changes).toBe(0)

  preparation.observe(stateOf({ ...needed, station: { selected: 'station-a' } }))
  // The umbrella depends on the station, so a choice for the station makes both rows stale, while
  // the letter stays ready.
  expect(['umbrella', 'station', 'letter'].map((id) => preparation.displayReady([id]))).toEqual([false, false, true])
  expect([...(preparation.context('umbrella')?.previews.values() ?? [])].map(({ mode }) => mode)).toEqual([
    'browse',
    'browse',
  ])
  expect(keys('umbrella')).toHaveLength(2)
  await preparation.prepareDisplay()
  // One page for each of the three requirements, read at the start. The new choice fills two rows
  // again from pages already held; a new catalog revision below makes all three be read again,
  // which gives six.
  expect(askedFor('candidates')).toHaveLength(3)

  preparation.observe(stateOf(needed, { catalog_revision: '2' }))
  await preparation.prepareDisplay()
  expect(askedFor('candidates')).toHaveLength(6)
  // Pictures are known by then.
  expect(askedFor('candidateImage')).toHaveLength(7)
})

it('shows a row without one of its pictures, but not without the one that was taken', async () => {
  const { preparation } = openPreparation({
    candidateImage: (_id: string, { ref }: { ref: string }) => {
      if (ref.endsWith('b')) throw refusal(500)
      return 'picture'
    },
  })
  // The same kind of picture fails in both rows. In the first it is just one candidate, in the
  // second it is the chosen one, without which the row can't be used.
  preparation.observe(stateOf({ umbrella: {}, letter: { selected: 'letter-b' } }))
  await preparation.prepareDisplay()
  const tiles = preparation.context('umbrella')?.tiles
  expect(tiles?.map(({ thumbnail, thumbnailFailed = false }) => [thumbnail, thumbnailFailed])).toEqual([
    ['picture', false],
    ['', true],
  ])
  expect([preparation.displayFailed(['umbrella']), preparation.displayFailed(['letter'])]).toEqual([false, true])
})

it('asks again for a picture that was lost, once somebody looks at its row', async () => {
  let isAway = true
  const { preparation, askedFor } = openPreparation({
    candidateImage: () => (isAway ? Promise.reject(refusal(500)) : 'picture'),
  })
  preparation.observe(stateOf({ umbrella: {} }))
  await preparation.prepareDisplay()
  const shown = () => preparation.context('umbrella')?.tiles.map((tile) => [tile.thumbnail, tile.thumbnailFailed])
  await preparation.readLostPictures('umbrella')
  // The repeated failure leaves both tiles marked as lost, so that a later look can try again.
  expect(shown()).toEqual(Array(2).fill(['', true]))
  isAway = false
  await preparation.readLostPictures('umbrella')
  expect(shown()).toEqual(Array(2).fill(['picture', undefined]))
  await preparation.readLostPictures('umbrella')
  // Two tiles asked for three times: at first, in the failed repeat and in the successful one. The
  // last call finds nothing lost and asks for nothing.
  expect(askedFor('candidateImage')).toHaveLength(6)
})

it('tells once that the production is lost', async () => {
  const { preparation, page } = openPreparation({ candidateImage: () => Promise.reject(refusal(403)) })
  preparation.observe(stateOf({ umbrella: {} }))
  await preparation.prepareDisplay()
  // The row has two pictures and both are refused, yet the page hears of it once.
  expect(page.losses).toBe(1)
})

it('goes on where it was when the page is hidden and shown again', async () => {
  const { preparation, page, keys } = openPreparation({ candidates: (_id: string, at: string | null) => pageAt(at) })
  const pageAt = (at: string | null) => (at ? libraryPage(['e']) : libraryPage(['a', 'b', 'c', 'd'], 'next'))
  preparation.observe(stateOf({ umbrella: {} }))
  const first = preparation.prepareDisplay()
  // Loading begins in a microtask, so the page is already hidden when the row would be filled, and
  // the load is dropped.
  page.isShown = false
  await first
  page.isShown = true
  // A dropped row stays "loading" with no request behind it. That is what displayPending reports,
  // and the next prepareDisplay picks it up.
  expect(preparation.displayPending()).toBe(true)
  await preparation.prepareDisplay()
  const more = preparation.more('umbrella')
  page.isShown = false
  await more
  page.isShown = true
  // Neither "loading" nor "failed": a dropped request leaves the button free, and the next call
  // brings the fifth tile.
  expect(preparation.context('umbrella')?.moreState).toBeNull()
  await preparation.more('umbrella')
  expect(keys('umbrella')).toHaveLength(5)
})

it('shows for five minutes what another visit has prepared, without a request', async () => {
  // Only Date is faked. Real timers and promises go on, so awaiting the preparation still works.
  vi.useFakeTimers({ toFake: ['Date'] })
  const state = stateOf({ umbrella: { selected: 'umbrella-a' } })
  const earlier = openPreparation().preparation
  earlier.observe(state)
  await earlier.prepareDisplay()
  await earlier.prepare()
  const saved = structuredClone(earlier.displaySnapshot())
  const restore = (from: unknown, next = state) => {
    const opened = openPreparation()
    opened.preparation.observe(next)
    opened.preparation.restoreDisplay(from)
    return opened
  }
  // One millisecond short of 300,000, the last moment at which the snapshot is taken.
  vi.advanceTimersByTime(299_999)
  const { preparation, asked } = restore(saved)
  await preparation.prepareDisplay()
  await preparation.prepare()
  expect([preparation.ready(), asked]).toEqual([true, []])
  // The restored display keeps its first time, so handing it on from visit to visit doesn't renew
  // it.
  expect(preparation.displaySnapshot().at).toBe(saved.at)
  expect(restore(saved, stateOf({ letter: {} })).preparation.displayReady()).toBe(false)
  // Exactly 300,000 ms is already too old, since the age must be below the limit.
  vi.advanceTimersByTime(1)
  expect(restore(saved).preparation.displayReady()).toBe(false)
})

it('does nothing after its end', () => {
  const { preparation } = openPreparation()
  preparation.observe(stateOf({ umbrella: {} }))
  preparation.dispose()
  expect(preparation.context('umbrella')).toBeNull()
  expect(() => preparation.observe(stateOf({ umbrella: {} }))).toThrow('inactive asset preparation')
})
