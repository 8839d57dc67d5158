/*
 * Drives the whole preparation through the helpers of `test-preparation` with scripted server
 * answers, and checks which requests go out, in what order, and what the panels then allow. The
 * usual sequence is `observe`, `prepareDisplay`, `prepare`, because a pass begins only for a row
 * whose display is ready. Tests that need something to happen before or between these steps call
 * `openPreparation` themselves. Unless a test scripts its candidates, a row has two tiles, which
 * is why most expected lists hold pairs.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { operation } from '../../workbench/tiles/test-stage'
import { promoTileQuery } from '../../workbench/tiles/tile-query'
import type { PromoPreparationState } from './preparation-types'
import { libraryPage, openPreparation, preparedItem, ShownPicture, stateOf } from './test-preparation'

// Image loading goes through `ShownPicture` in place of the browser's `Image`.
beforeEach(() => void vi.stubGlobal('Image', ShownPicture))
// The retry test installs fake timers, which would otherwise carry over into the tests after it.
afterEach(() => void vi.useRealTimers())

const pendingView = { state: 'pending', phase: 'preparing', subject: null, subject_digest: null }
/**
 * Answers each query with a pending item and a pending view, which is the combination that makes a
 * panel eligible for a retry.
 */
const stillPreparing = (queries: never[]) => ({
  items: queries.map((query) => preparedItem(query, { state: 'pending' }, pendingView)),
})

async function open(state: PromoPreparationState, answers: Parameters<typeof openPreparation>[0] = {}) {
  const opened = openPreparation(answers)
  opened.preparation.observe(state)
  await opened.preparation.prepareDisplay()
  return opened
}

it('prepares each asset after those that it rests on, though they rest on each other', async () => {
  // Photo comes first in the list but needs frame, and egg and hen form a circle.
  const needed = { photo: { dependencies: ['frame'] }, frame: {}, egg: { dependencies: ['hen'] } }
  const state = stateOf({ ...needed, hen: { dependencies: ['egg'] } })
  const { preparation, askedFor } = await open(state)
  await preparation.prepare()
  // Visiting photo starts frame first. Visiting egg leads to hen, whose own look back at egg finds
  // it provisionally settled, so hen starts and then egg.
  expect(askedFor('prepareSnapshot')).toEqual(['frame', 'frame', 'photo', 'photo', 'hen', 'hen', 'egg', 'egg'])
  expect(preparation.ready()).toBe(true)
})

it('waits with an asset for the row of another that will come', async () => {
  const { preparation, askedFor } = openPreparation()
  preparation.observe(stateOf({ photo: { dependencies: ['frame'] }, frame: {} }))
  await preparation.prepareDisplay(['photo'])
  // Frame is announced as wanted but has no display yet, so it counts as unsettled and holds photo
  // back. Without the announcement photo would start at once.
  await preparation.prepare(false, ['frame'])
  expect(askedFor('prepareSnapshot')).toEqual([])
  await preparation.prepareDisplay(['frame'])
  await preparation.prepare()
  expect(askedFor('prepareSnapshot')).toEqual(['frame', 'frame', 'photo', 'photo'])
})

it('asks three times again for what the server still prepares, each time later', async () => {
  // Must precede `open`, so that both the retry timer and `Date.now` run on the fake clock.
  vi.useFakeTimers()
  const lookups: number[] = []
  const { preparation } = await open(stateOf({ umbrella: {} }), {
    candidates: () => libraryPage(['only']),
    prepareSnapshot: stillPreparing,
    // Reached only by the retries, since the first pass is answered by the snapshot. That is also
    // why `start` may be assigned further down.
    lookupView: (query: never) => {
      lookups.push(Date.now() - start)
      return preparedItem(query, {}, pendingView).view
    },
  })
  const start = Date.now()
  await preparation.prepare()
  // A single blocked panel with a pending view puts the context in 'waiting', which is not a
  // failure.
  expect([preparation.pending(), preparation.failed()]).toEqual([true, false])
  await vi.advanceTimersByTimeAsync(60_000)
  // The waits are 3000, 6000 and 12,000 ms, which add up to these times. A fourth retry would fall
  // at 45,000, well within the minute that passes, so its absence shows that the limit holds.
  expect(lookups).toEqual([3000, 9000, 21_000])
})

it('only shows what could be confirmed while an earlier step is open', async () => {
  const { preparation, begin, asked, modes } = openPreparation()
  // Begun before `observe`, so that the operation is open from the first stamp onwards.
  begin({ action: 'use' })
  preparation.observe(stateOf({ umbrella: {} }))
  await preparation.prepareDisplay()
  await preparation.prepare()
  expect(asked.filter((one) => one.startsWith('prepareSnapshot'))).toEqual([])
  // Blocked panels with the pending-original issue are not counted as blocked in the summary, so
  // the context is ready although neither tile can be confirmed.
  expect([modes('umbrella'), preparation.ready()]).toEqual([['blocked', 'blocked'], true])
})

it('prepares what was only shown as soon as the earlier step has ended', async () => {
  const { preparation, begin, modes } = await open(stateOf({ umbrella: {} }))
  begin({ action: 'generate' })
  await preparation.prepare()
  begin(null)
  // There is no new `observe`, so the stamp is the same. The panels are made again because
  // `dropHeldPanels` removes those that were held by the operation.
  await preparation.prepare()
  expect(modes('umbrella')).toEqual(['confirm', 'confirm'])
})

it('prepares again what was ready before an earlier step began and ended', async () => {
  const state = stateOf({ umbrella: {} })
  const { preparation, begin, modes } = await open(state)
  await preparation.prepare()
  for (const operation of [{ action: 'generate' }, null]) {
    begin(operation)
    // Observed once with the operation open and once after its end. Panels carried into a new
    // context lose their fingerprint, so the first ones cannot pass for current even if the last
    // stamp equals the first.
    preparation.observe(state)
  }
  // A new context starts with its display loading, and no pass would begin without this.
  await preparation.prepareDisplay()
  await preparation.prepare()
  expect(modes('umbrella')).toEqual(['confirm', 'confirm'])
})

it.each([
  ['rests on something unconfirmed', { state: 'blocked', issue_code: 'm03_dependency_history' }, 'browse', 'ready'],
  ['was refused', { state: 'blocked', issue_code: 'rights_unclear' }, 'blocked', 'failed'],
])('says of an asset that %s what can be done', async (_, item, mode, panelState) => {
  const blocked = { state: 'blocked', phase: 'blocked' }
  const { preparation, modes } = await open(stateOf({ umbrella: {} }), {
    // With one tile, its panel alone decides the state: a browsable one makes it ready, a blocked
    // one whose view isn't pending makes it failed.
    candidates: () => libraryPage(['only']),
    prepareSnapshot: ([query]: never[]) => ({ items: [preparedItem(query as never, item, blocked)] }),
  })
  await preparation.prepare()
  expect([modes('umbrella'), preparation.context('umbrella')?.state]).toEqual([[mode], panelState])
})

const batch = { capabilities: { asset_confirmation_snapshot: true } }

it('puts what was drawn right after what was taken, and offers the first as the choice', async () => {
  const { preparation, keys, askedFor, modes } = await open(
    stateOf({ umbrella: {}, letter: { selected: 'letter-a' } }, batch),
  )
  await preparation.prepare()
  // The count so far, so that requests caused by the drawn results can be told apart below.
  const asked = askedFor('prepareSnapshot').length
  const draw = (id: string, candidates: string[]) =>
    operation(`draw-${id}`, candidates, { requirement_id: id, description: '红色的' })
  const applied = vi.fn()
  const prepare = (id: string, candidates: string[]) => {
    const { requirement } = preparation.context(id) ?? {}
    return requirement && preparation.prepareGenerated(requirement, draw(id, candidates), () => true, applied, true)
  }
  expect(await prepare('letter', ['a', 'b'])).toBe(true)
  // The pattern cuts from '-set' to the last hyphen, which leaves the operation and the candidate
  // to compare.
  expect(keys('letter')?.map((key) => key.replace(/-set.*-/, '-'))).toEqual([
    'library-letter-a',
    'result-draw-letter-a',
    'result-draw-letter-b',
    'library-letter-b',
  ])
  expect(await prepare('umbrella', ['a'])).toBe(true)
  // Umbrella has nothing selected, so its result goes to the front of the row and is the
  // remembered choice as well.
  expect(preparation.context('umbrella')?.generatedChoice?.key).toBe(keys('umbrella')?.[0])
  expect([modes('umbrella').at(-1), applied.mock.calls.length]).toEqual(['confirm', 2])
  // No snapshot was requested for the drawn tiles, and the panels prepared earlier still count
  // under the new stamp.
  expect([askedFor('prepareSnapshot').length - asked, preparation.ready()]).toEqual([0, true])
  // An operation without candidates gives no panels, so the row stays as it was.
  expect(await prepare('umbrella', [])).toBe(false)
})

it('keeps what was prepared when the page learns what was drawn', async () => {
  const needed = { umbrella: {} }
  const { preparation, page } = await open(stateOf(needed, batch))
  const drawing = operation('draw', ['a'])
  const { requirement } = preparation.context('umbrella') ?? {}
  await preparation.prepareGenerated(requirement as never, drawing, () => true, vi.fn())
  // Forgets the change that `prepareGenerated` itself reported.
  page.changes = 0
  preparation.observe(stateOf(needed, { ...batch, operations: [drawing] }))
  // The operation was already part of the stamp, so the observer keeps the context and has nothing
  // to report.
  expect(page.changes).toBe(0)
})

it('can go on with a row whose next tiles were on their way when something new was drawn', async () => {
  const late: (() => void)[] = []
  const pageAt = (at: string | null) => libraryPage(at ? ['e'] : ['a', 'b', 'c', 'd'], at ? null : 'next')
  const { preparation, keys } = await open(stateOf({ umbrella: {} }, batch), {
    candidates: async (_id: string, at: string | null) => {
      // Only the first request for the second page hangs; a later one is answered at once because
      // `late` is no longer empty.
      if (at && late.length === 0) await new Promise<void>((answer) => late.push(answer))
      return pageAt(at)
    },
  })
  const more = preparation.more('umbrella')
  const { requirement } = preparation.context('umbrella') ?? {}
  await preparation.prepareGenerated(requirement as never, operation('draw', ['a']), () => true, vi.fn())
  // The first page still has a cursor, so there is more to fetch, and the loading mark does not
  // pass to the new context.
  expect(preparation.context('umbrella')).toMatchObject({ more: true, moreState: null })
  late[0]?.()
  await more
  await preparation.more('umbrella')
  // Five library tiles and one drawn result.
  expect(keys('umbrella')).toHaveLength(6)
})

it('tells whoever confirms why it cannot be done yet', async () => {
  // Used up one for each snapshot request, in this order; after that the requests succeed. No pass
  // runs in this test, so `confirm` alone consumes them.
  const outcomes: unknown[] = [
    { items: [] },
    { items: [{ state: 'blocked', view: null, issue_code: 'promo_q4_binding_changed' }] },
    Object.assign(new Error('refused'), { status: 409, serverCode: 'promo_preparation_changed' }),
    { items: [{ state: 'pending', view: null, issue_code: null }] },
    Object.assign(new Error('refused'), { status: 500 }),
  ]
  const state = stateOf({ umbrella: {} })
  const { preparation, modes } = await open(state, {
    prepareSnapshot: (queries: never[]) => {
      const next = outcomes.shift()
      if (next instanceof Error) throw next
      return next ?? { items: queries.map((query) => preparedItem(query)) }
    },
  })
  const { tiles: [tile] = [], requirement } = preparation.context('umbrella') ?? {}
  if (!tile || !requirement) throw new Error('nothing to confirm')
  const query = promoTileQuery(tile, requirement, state.workspace)
  const confirm = () => preparation.retryConfirmation(tile, query as never, () => true)
  // The awaits in the array run one after another, which ties each result to its outcome.
  expect([await confirm(), await confirm(), await confirm()]).toEqual([null, 'binding-changed', 'binding-changed'])
  await expect(confirm()).rejects.toThrow('确认内容暂未准备好，请稍后重试')
  await expect(confirm()).rejects.toMatchObject({ status: 500 })
  // Two calls at once end with equal panels, and one panel is stored for the tile.
  const [first, second] = await Promise.all([confirm(), confirm()])
  expect(first).toMatchObject({ mode: 'confirm', images: [{ url: 'prepared' }] })
  expect([second, modes('umbrella')]).toEqual([first, ['confirm']])
})
