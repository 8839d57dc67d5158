/*
 * Drives useHubFrames through a small mounted tab whose clock and pictures obey the test. New data
 * goes in through show, the hook turns it into frames, and a Frame component is drawn for each
 * with a readiness of its own. load and lose then report a picture to the newest readiness, whose
 * events go back to the hook, and the tests look at which rows are shown and what the notice says.
 * Time is fake, so a result appears only after pass has moved the clock and let Vue update. The
 * last table tests visibleAssetKeys alone, without a mounted tab.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { defineComponent, h, reactive, shallowRef, type PropType } from 'vue'
import { friendAssetKey, rowAssetKey, type HubFrameData, type HubRow } from './hub-frame'
import { useFrameReadiness, type FrameReadinessEvents } from './use-frame-readiness'
import { useHubFrames } from './use-hub-frames'
import { visibleAssetKeys, type HubView } from './visible-assets'

/**
 * Leaving out avatarUrl gives a picture address made from the id, while an explicit null stays
 * null and means no picture.
 */
const rowOf = (id: string, avatarUrl: string | null = `https://a.test/${id}`): HubRow => ({
  id,
  title: id,
  preview: '',
  time: '',
  target: 'chat-thread',
  avatarUrl,
  badge: 0,
  tone: 'red',
  badgeMeaning: 'unread',
})
const dataOf = (...rows: HubRow[]): HubFrameData => ({
  friends: [],
  rows,
  phase: 'ready',
  friendsLoaded: true,
  friendsError: '',
})
/**
 * Builds the row anew with its default picture, so the key fits rows that were made without an
 * avatarUrl of their own.
 */
const keyOf = (id: string): string => rowAssetKey(rowOf(id))

type Readiness = ReturnType<typeof useFrameReadiness>
const Frame = defineComponent({
  props: {
    data: { type: Object as PropType<HubFrameData>, required: true },
    view: { type: Object as PropType<HubView>, required: true },
    events: { type: Object as PropType<FrameReadinessEvents>, required: true },
    made: { type: Function as PropType<(readiness: Readiness) => void>, required: true },
  },
  setup({ data, view, events, made }) {
    // Destructuring takes data once, so a frame judges the rows it was made with. view is a
    // reactive object that is spread inside the getter, so a later scroll is still noticed.
    made(useFrameReadiness(() => ({ ...view, data }), events, '.frame'))
    return () => h('div', { class: 'frame' })
  },
})

/** The messages tab, whose pictures load when a test says so. */
function openTab() {
  const data = shallowRef<HubFrameData | null>(null)
  const view = reactive<HubView>({
    searching: false,
    query: '',
    scrollTop: 0,
    friendScrollLeft: 0,
    viewportWidth: 440,
    viewportHeight: 392,
  })
  const readiness = new Map<number, Readiness>()
  const tabs: ReturnType<typeof useHubFrames>[] = []
  const tab = mount(
    defineComponent(() => {
      const hub = useHubFrames(
        () => data.value,
        () => ({ ...view }),
      )
      tabs.push(hub)
      return () =>
        hub.frames.value.map(({ id, data: shown }) => {
          // Keeps the readiness under the frame's id, so that a test can answer for one frame and
          // not for the others.
          const made = (one: Readiness): void => void readiness.set(id, one)
          return h(Frame, { key: id, data: shown, view, events: hub.eventsOf(id), made })
        })
    }),
  )
  const [hub] = tabs
  if (!hub) throw new Error('The tab was not set up')
  // The greatest id stands for the frame made last. Entries stay in the map when their frame goes.
  // With no frame yet, Math.max gives -Infinity, the lookup finds nothing, and load and lose do
  // nothing.
  const newest = () => readiness.get(Math.max(...readiness.keys()))
  return {
    hub,
    view,
    close: () => tab.unmount(),
    show: (next: HubFrameData) => void (data.value = next),
    load: (id: string) => newest()?.settle(keyOf(id)),
    lose: (id: string) => newest()?.fail(keyOf(id)),
    // Undefined while no frame has the shown id, which is how the tests recognise the placeholder.
    shown: () => hub.frames.value.find(({ id }) => id === hub.shownId.value)?.data.rows.map(({ id }) => id),
  }
}

let tab: ReturnType<typeof openTab>
beforeEach(() => {
  // The clock must be fake before the tab is set up, or timers started in setup would run in real
  // time.
  vi.useFakeTimers()
  tab = openTab()
})
afterEach(() => {
  tab.close()
  vi.useRealTimers()
})
/**
 * Even with 0 ms this lets waiting promises run, Vue's updates among them, so it is needed after
 * each change of data.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

/**
 * Ends with these rows shown: 300 ms take the placeholder past its shortest stay, and then the
 * pictures arrive.
 */
async function openWith(...ids: string[]): Promise<void> {
  tab.show(dataOf(...ids.map((id) => rowOf(id))))
  await pass(300)
  ids.forEach(tab.load)
  await pass()
}

// The picture is there at 150 ms, yet at 299 ms (100 + 50 + 149) the placeholder still stands, and
// the rows come at 300.
it('lets the placeholder stand for a moment, and what is shown until the next is complete', async () => {
  await pass(100)
  tab.show(dataOf(rowOf('a')))
  await pass(50)
  tab.load('a')
  await pass(149)
  expect(tab.shown()).toBeUndefined()
  await pass(1)
  expect(tab.shown()).toEqual(['a'])
  tab.show(dataOf(rowOf('a'), rowOf('b')))
  await pass()
  // The second frame has its own readiness, so the picture of a has to be reported again there.
  // The old rows stay for as long as b is open.
  tab.load('a')
  await pass(500)
  expect(tab.shown()).toEqual(['a'])
  tab.load('b')
  await pass()
  expect(tab.shown()).toEqual(['a', 'b'])
})

it('needs no picture for people who have none', async () => {
  tab.show(dataOf(rowOf('林晚', null)))
  await pass(300)
  expect([tab.shown(), tab.hub.notice.value]).toEqual([['林晚'], ''])
})

it('shows rows whose pictures have failed, says so, and gives them another chance', async () => {
  tab.show(dataOf(rowOf('a')))
  await pass(300)
  tab.lose('a')
  await pass()
  expect([tab.shown(), tab.hub.notice.value]).toEqual([['a'], '部分图片加载失败'])
  tab.hub.retry()
  await pass()
  // The retry sets a second frame with the same rows beside the shown one, which goes once the new
  // one has its picture.
  expect([tab.hub.frames.value.length, tab.shown()]).toEqual([2, ['a']])
  tab.load('a')
  await pass()
  expect([tab.hub.frames.value.length, tab.hub.notice.value]).toEqual([1, ''])
})

// Counted from the first data: the slow notice comes at 1500 ms, the rows without their picture at
// 3000, and at 10000 the silent picture counts as failed.
it('tells that pictures are slow, and waits for none that never answers', async () => {
  tab.show(dataOf(rowOf('a')))
  await pass(1499)
  expect(tab.hub.notice.value).toBe('')
  await pass(1)
  expect([tab.shown(), tab.hub.notice.value]).toEqual([undefined, '图片加载较慢，请稍候或重试'])
  await pass(1500)
  expect([tab.shown(), tab.hub.notice.value]).toEqual([['a'], ''])
  await pass(7000)
  expect([tab.shown(), tab.hub.notice.value]).toEqual([['a'], '部分图片加载失败'])
})

// The frame with b is just 1000 ms old when it is shown, so the three seconds run from the first
// data and don't start again with newer rows.
it('has the first rows after three seconds, though new ones with slow pictures have come meanwhile', async () => {
  tab.show(dataOf(rowOf('a')))
  await pass(2000)
  tab.show(dataOf(rowOf('b'), rowOf('a')))
  await pass(1000)
  expect(tab.shown()).toEqual(['b', 'a'])
})

// Once rows are shown, an open picture holds the next ones back for less than 1600 ms, and no
// notice tells of it.
it('lets no new message wait for long because of a picture', async () => {
  await openWith('a')
  tab.show(dataOf(rowOf('b'), rowOf('a')))
  await pass()
  tab.load('a')
  await pass(1600)
  expect([tab.shown(), tab.hub.notice.value]).toEqual([['b', 'a'], ''])
})

it('pushes no rows from under a finger to tell of a picture', async () => {
  await openWith('a')
  expect(tab.hub.notice.value).toBe('')
  // While the finger is down the failure is held back. It is told within 100 ms of letting go.
  tab.hub.touch()
  tab.lose('a')
  await pass()
  expect(tab.hub.notice.value).toBe('')
  tab.hub.letGo()
  await pass(100)
  expect(tab.hub.notice.value).toBe('部分图片加载失败')
})

it('forgets what was coming when everything is again as it is shown', async () => {
  await openWith('a')
  tab.show(dataOf(rowOf('b')))
  await pass()
  // This is a new object with equal content, so the comparison can't go by identity. A new frame
  // would wait for a picture that nobody loads here.
  tab.show(dataOf(rowOf('a')))
  await pass()
  expect([tab.hub.frames.value.length, tab.shown()]).toEqual([1, ['a']])
})

it('waits only for the pictures that are in view now', async () => {
  await openWith('a')
  tab.show(dataOf(...Array.from('abcdefghij', (id) => rowOf(id))))
  await pass()
  // From here e to j are in view. Loading g to j isn't enough, e and f complete it, and b, c and d
  // are not waited for though they never load.
  tab.view.scrollTop = 560
  await pass()
  Array.from('ghij').forEach(tab.load)
  await pass()
  expect(tab.shown()).toEqual(['a'])
  Array.from('ef').forEach(tab.load)
  await pass()
  expect(tab.shown()).toHaveLength(10)
})

const friend = (name: string) => ({ userId: name, name, avatarUrl: `https://a.test/${name}` })
const full: HubFrameData = {
  phase: 'ready',
  friendsLoaded: true,
  friendsError: '',
  friends: Array.from('1234567890', friend),
  rows: Array.from('abcdefghij', (id) => rowOf(id)),
}
// Digits are friends and letters are rows, in the order of their keys. Half the width with half
// the height sees the same, so sizes follow the width. Scrolling the strip by 200 drops friends 1
// and 2 and brings 7 to 9. The search ignores case and outer spaces and leaves the friends out.
it.each<[string, Partial<HubView>, string]>([
  ['at the top', {}, '123456abc'],
  ['on a narrow phone', { viewportWidth: 220, viewportHeight: 196 }, '123456abc'],
  ['further down', { scrollTop: 400 }, 'cdefgh'],
  ['with older friends', { friendScrollLeft: 200 }, '3456789abc'],
  ['while searching', { searching: true, query: ' B ' }, 'b'],
])('sees %s', (_name, view, seen) => {
  const wide = { searching: false, query: '', scrollTop: 0, friendScrollLeft: 0, viewportWidth: 440 }
  const keys = visibleAssetKeys(full, { ...wide, viewportHeight: 392, ...view })
  // Leads from asset keys back to one character for each friend or row, so that a whole view can
  // be compared as a short string.
  const names = new Map([
    ...full.friends.map((one) => [friendAssetKey(one), one.userId] as const),
    ...full.rows.map((one) => [rowAssetKey(one), one.id] as const),
  ])
  expect(keys.map((key) => names.get(key)).join('')).toBe(seen)
})
