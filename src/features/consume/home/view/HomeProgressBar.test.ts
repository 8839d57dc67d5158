/*
 * Tests how the progress bar turns pointers and keys into seeking. show() mounts it with a line of
 * known place and width, and collects what the bar emits in one list, so that the order of start,
 * moves and end can be checked along with the seconds. Position and length are props, which the
 * bar doesn't change itself.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import HomeProgressBar from './HomeProgressBar.vue'

/** A line from 100 to 300 px, for a video of 100 seconds. */
function show(props: Record<string, unknown> = {}, widthPx = 200) {
  const heard: unknown[] = []
  const bar = mount(HomeProgressBar, {
    props: {
      positionSeconds: 20,
      durationSeconds: 100,
      seekEnabled: true,
      onSeekStart: () => heard.push('start'),
      onSeekMove: (seconds: number) => heard.push(['move', seconds]),
      onSeekEnd: (seconds: number) => heard.push(['end', seconds]),
      ...props,
    },
    attachTo: document.body,
  })
  const track = bar.find('.progress__track')
  if (track.exists()) {
    // Gives the line a place from which seconds can be worked out: a pointer at 250 is 150 of 200
    // px along, which makes 75 of 100 seconds.
    vi.spyOn(track.element, 'getBoundingClientRect').mockReturnValue(new DOMRect(100, 0, widthPx, 3))
  }
  // The events go to the bar, not to its thin line, and carry the same pointer id, so they count
  // as one finger.
  const point = (type: string, clientX: number) => bar.trigger(type, { clientX, pointerId: 1, button: 0 })
  return { bar, point, heard }
}

it('seeks to the tapped point, without a way there', async () => {
  const { point, heard } = show()
  await point('pointerdown', 250)
  await point('pointerup', 250)
  // The finger never moved, so no move is told between start and end.
  expect(heard).toEqual(['start', ['end', 75]])
})

it('tells of a finger’s way in steps worth a picture, and ends where it leaves', async () => {
  const { bar, point, heard } = show()
  await point('pointerdown', 140)
  await point('pointermove', 200)
  // A fifth of a pixel is a tenth of a second here, too little to be told.
  await point('pointermove', 200.2)
  // Far beyond the line's right end counts as its end, 100 seconds. Leaving at 0, left of the
  // line, gives 0 in the same way.
  await point('pointermove', 900)
  expect(bar.attributes('aria-valuetext')).toBe('1:40 / 1:40')
  await point('pointerup', 0)
  expect(heard).toEqual(['start', ['move', 50], ['move', 100], ['end', 0]])
  // Once the finger has left, the bar shows the given position again, which nobody has changed
  // here.
  expect(bar.attributes('aria-valuenow')).toBe('20')
})

it.each(['the system takes the finger', 'the bar goes away', 'the video goes away', 'the line has no width'])(
  'ends a gesture when %s',
  async (cause) => {
    // A line without width can't tell where the finger is, so the gesture ends at the present
    // position, 20.
    const { bar, point, heard } = show({}, cause === 'the line has no width' ? 0 : 200)
    await point('pointerdown', 200)
    // The cancelling event carries 0 as its place. The end must still be 50, where the finger last
    // was.
    if (cause === 'the system takes the finger') await point('pointercancel', 0)
    if (cause === 'the bar goes away') bar.unmount()
    if (cause === 'the video goes away') await bar.setProps({ durationSeconds: 0 })
    expect(heard).toEqual(['start', ['end', cause === 'the line has no width' ? 20 : 50]])
  },
)

it('stays with the finger that came first', async () => {
  const { bar, point, heard } = show()
  await point('pointerdown', 200)
  await bar.trigger('pointerdown', { clientX: 300, pointerId: 2, button: 0 })
  // The second finger neither moves nor ends the gesture, even when its capture is lost.
  await bar.trigger('lostpointercapture', { pointerId: 2 })
  await point('pointerup', 250)
  expect(heard).toEqual(['start', ['end', 75]])
})

// From second 20 an arrow goes 5 seconds back or on; Home and End go to the limits.
it.each([
  ['ArrowLeft', 15],
  ['ArrowUp', 25],
  ['Home', 0],
  ['End', 100],
])('seeks with %s', async (key, seconds) => {
  const { bar, heard } = show()
  await bar.trigger('keydown', { key })
  expect(heard).toEqual(['start', ['end', seconds]])
})

it('is only looked at while its holder allows no seeking', async () => {
  const { bar, point, heard } = show({ seekEnabled: false })
  await point('pointerdown', 200)
  await bar.trigger('keydown', { key: 'End' })
  // Without seeking it is a plain progress display and can't be reached by the Tab key.
  expect([heard, bar.attributes('role'), bar.attributes('tabindex')]).toEqual([[], 'progressbar', undefined])
})

// The thumb depends on whether paused is given at all, not on its value: the feed leaves it out. A
// line needs a length or a video that is loading.
it.each([
  ['nothing without a length', { durationSeconds: 0 }, false, false],
  ['a line while it loads', { durationSeconds: 0, loading: true }, true, false],
  ['a line in a feed', {}, true, false],
  ['a thumb in a player, paused or not', { paused: false }, true, true],
  ['a thumb over a promo preview', { variant: 'promo' }, true, true],
])('draws %s', (_name, props, hasLine, hasThumb) => {
  const { bar } = show(props)
  expect([bar.find('.progress__track').exists(), bar.find('.progress__thumb').exists()]).toEqual([hasLine, hasThumb])
})
