/*
 * Covers the danmaku layer and the two helpers that decide when and where a danmaku flies. The
 * spacing is tested alone with a clock set by hand, and again through the layer with widths set by
 * hand. The lane allocator is asked for its lanes directly. The figures rest on one rule: a
 * danmaku crosses the layer's width plus its own in its duration.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { createDanmakuLaneAllocator } from './danmaku-lanes'
import { createDanmakuSpacing } from './danmaku-spacing'
import DanmakuLayer from './DanmakuLayer.vue'

/**
 * Lacks a `renderId`, which each test adds, since the layer names a danmaku by it when it reports
 * it as expired.
 */
const item = {
  danmakuId: 'd',
  content: '好看',
  creator: false,
  own: false,
  pending: false,
  lane: 0,
  durationSeconds: 10,
}

it('says which danmaku has left the screen, and writes each in one line', async () => {
  const items = [
    { ...item, renderId: 'render-1' },
    { ...item, renderId: 'render-2', content: '一\r\n二\u2028三', creator: true },
  ]
  const layer = mount(DanmakuLayer, { props: { items, clockAdvancing: true } })
  const [, second] = layer.findAll('.danmaku')
  // The creator's mark comes first. "\r\n" and the line separator U+2028 each turn into one space.
  expect(second?.text()).toBe('主创一 二 三')
  await second?.trigger('animationend')
  expect(layer.emitted('expired')).toEqual([['render-2']])
})

it('lets danmaku of a lane start one after the other, counted in playing time', () => {
  let now = 0
  const spacing = createDanmakuSpacing(() => now)
  // (400 + 100) px in 10 s makes 50 px a second.
  const flight = { lane: 0, durationSeconds: 10, own: false, widthPx: 100 }
  const waitMs = (change = {}) => spacing.waitMsOf({ ...flight, ...change }, 400)
  spacing.setAdvancing(true)
  // 120 px at 50 px a second.
  expect([waitMs(), waitMs(), waitMs({ lane: 1 })]).toEqual([0, 2400, 0])
  now = 1000
  spacing.setAdvancing(false)
  now = 60_000
  // Two danmaku have kept lane 0 busy until 4800. The playing clock stopped at 1000, so 3800 are
  // left, however late it is by `now`.
  expect(waitMs()).toBe(3800)
  // The viewer's own danmaku doesn't queue.
  expect(waitMs({ own: true })).toBe(0)
  spacing.clear()
  expect(waitMs()).toBe(0)
  // A longer one is faster, and must not reach the one before it.
  const startMs = waitMs({ widthPx: 400 })
  // At (400 + 400) / 10 = 80 px a second its head needs 5 s to the far edge. The one before it is
  // gone after 10 s, so it may not start before 5 s.
  const headAtEdgeMs = startMs + (400 / 80) * 1000
  expect(headAtEdgeMs).toBeGreaterThanOrEqual(10_000)
})

it('lets danmaku stand long enough to be read where nothing shall move, one after the other', async () => {
  // Lets every media query match, and with them the wish for reduced motion.
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  // The test DOM has no layout, so the widths must be given.
  vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(40)
  vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(400)
  const layer = mount(DanmakuLayer, { props: { items: [], clockAdvancing: false } })
  await flushPromises()
  await layer.setProps({ items: ['1', '2'].map((renderId) => ({ ...item, renderId })) })
  const styles = layer.findAll<HTMLElement>('.danmaku').map(({ element }) => element.style)
  const times = styles.map((style) => [style.animationDelay, style.getPropertyValue('--standing')])
  // Both share lane 0, so the second appears when the 3 s of the first are over.
  expect(times).toEqual([
    ['0ms', '3000ms'],
    ['3000ms', '3000ms'],
  ])
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

it("leaves out what a crowded film has no room for, but never the viewer's own", async () => {
  vi.spyOn(HTMLElement.prototype, 'offsetWidth', 'get').mockReturnValue(100)
  vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(400)
  const layer = mount(DanmakuLayer, { props: { items: [], clockAdvancing: true } })
  // Each has its lane for itself for 2.4 s.
  const many = Array.from({ length: 5 }, (_, index) => ({ ...item, renderId: `${index}`, own: index === 4 }))
  await layer.setProps({ items: many })
  expect(layer.emitted('expired')).toEqual([['2'], ['3']])
})

it('spreads what was on its way when the layer is drawn anew', () => {
  const spacing = createDanmakuSpacing(() => 0)
  const flight = { durationSeconds: 10, own: false, widthPx: 100 }
  const lanes = [0, 1, 0, 0].map((lane) => ({ ...flight, lane }))
  // Counted back from the newest of each lane: in lane 0 the last starts now and those before it
  // began 2.4 s and 4.8 s ago. As an animation delay, a negative value starts in the middle of the
  // flight.
  expect(spacing.waitsOfFlying(lanes, 400)).toEqual([-4800, 0, -2400, 0])
  expect(spacing.waitMsOf({ ...flight, lane: 0 }, 400)).toBe(2400)
})

it('gives a premiere five lanes of their own speeds', () => {
  const lanes = createDanmakuLaneAllocator('premiere')
  const turns = Array.from({ length: 6 }, () => lanes.next())
  expect(turns.map(({ lane }) => lane)).toEqual([0, 1, 2, 3, 4, 0])
  // Durations grow by 1.8 s a lane and begin again after four, so lane 4 has the 13 s of lane 0.
  expect(turns.map(({ durationSeconds }) => durationSeconds)).toEqual([13, 14.8, 16.6, 18.4, 13, 13])
  lanes.reset()
  expect(lanes.next().lane).toBe(0)
})
