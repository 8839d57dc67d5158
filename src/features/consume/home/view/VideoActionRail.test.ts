/*
 * Checks the buttons beside a video: how the like button names its three states, which events the
 * taps send, and that nothing can be tapped while the work loads. The slot is filled with a marker
 * element, so a test can see whether the danmaku entry is drawn.
 */
import { mount } from '@vue/test-utils'
import { expect, it, vi } from 'vitest'
import { h } from 'vue'
import VideoActionRail from './VideoActionRail.vue'

const show = (props: Record<string, unknown> = {}) =>
  mount(VideoActionRail, { props, slots: { danmaku: '<i class="entry" />' } })

it.each([
  ['not yet liked', {}, ['点赞', '点赞', 'false']],
  ['liked', { liked: true }, ['点赞', '取消点赞', 'true']],
  ['not known to be liked', { liked: true, likeUnconfirmed: true }, ['核对点赞', '核对点赞', undefined]],
])('says what a tap does to a work that is %s', (_name, props, expected) => {
  const like = show(props).findAll('button')[0]
  expect([like?.text(), like?.attributes('aria-label'), like?.attributes('aria-pressed')]).toEqual(expected)
})

it('tells which button was tapped, and nothing below it', async () => {
  const onCardTap = vi.fn<() => void>()
  const card = mount(() => h('div', { onClick: onCardTap }, h(VideoActionRail)))
  for (const button of card.findAll('button')) await button.trigger('click')
  // The keys stand in the order of the first emission, so this fixes the order of the buttons too,
  // and an extra event would fail.
  expect(Object.keys(card.findComponent(VideoActionRail).emitted())).toEqual(['like', 'comment', 'favorite', 'share'])
  expect(onCardTap).not.toHaveBeenCalled()
})

it('offers nothing to tap while the work is loaded', () => {
  const rail = show({ pending: true })
  expect([rail.findAll('button, .entry').length, rail.attributes('aria-busy')]).toEqual([0, 'true'])
})
