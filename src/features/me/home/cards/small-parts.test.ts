/*
 * Mounts four small components of the me tab and checks how they react to failed pictures,
 * repeated taps and changed props. The tests play the parent: they set the props that a real one
 * would change and read what was emitted. Only the first provides a paint region; the second shows
 * a picture that remembers its failure by itself.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { h, nextTick, shallowRef } from 'vue'
import { WORKS_LISTS } from '../works/works-lists'
import MineHeroBackdrop from './MineHeroBackdrop.vue'
import MineHomeEmptyState from './MineHomeEmptyState.vue'
import MineHomeRetryNotice from './MineHomeRetryNotice.vue'
import MineStaticImage from './MineStaticImage.vue'
import { minePaintAssetsKey } from './paint-assets'

it('shows an icon for a picture that failed, and for its likes in the same region', async () => {
  const fallbacks = shallowRef<readonly string[]>([])
  const assets = {
    fallbacks,
    // Assigns a new array, because a shallowRef doesn't notice a push into the old one.
    fail: (key: string) => (fallbacks.value = [...fallbacks.value, key]),
  }
  // Both pictures share this key, so an error on the first must remove the second as well. The one
  // from /a.svg has no key and stays.
  const eye = { src: '/eye.svg', paintKey: 'eye' }
  const region = mount(
    () => [h(MineStaticImage, eye), h(MineStaticImage, eye), h(MineStaticImage, { src: '/a.svg' })],
    {
      global: { provide: { [minePaintAssetsKey as symbol]: assets } },
    },
  )
  await region.get('[src="/eye.svg"]').trigger('error')
  expect(region.findAll('img').map((picture) => picture.attributes('src'))).toEqual(['/a.svg'])
})

it('tries a picture again under another address', async () => {
  const image = mount(MineStaticImage, { props: { src: '/a.svg' } })
  await image.get('img').trigger('error')
  expect(image.find('img').exists()).toBe(false)
  await image.setProps({ src: '/b.svg' })
  expect(image.get('img').attributes('src')).toBe('/b.svg')
})

it('takes no second tap while a list is read again', async () => {
  const notice = mount(MineHomeRetryNotice, { props: { message: '作品加载失败' } })
  await notice.get('button').trigger('click')
  // The notice doesn't know by itself that reading has begun; busy comes from outside. Of the two
  // taps, only the one before it may emit.
  await notice.setProps({ busy: true })
  await notice.get('button').trigger('click')
  expect(notice.emitted('retry')).toHaveLength(1)
  expect(notice.get('[role=alert]').text()).toContain('重试中…')
})

it('has nothing to offer to somebody who must sign in first', async () => {
  const state = mount(MineHomeEmptyState, { props: { copy: WORKS_LISTS.promos.empty } })
  expect(state.get('img').attributes('src')).toBe('/static/mine-ui/empty/drama.png')
  await state.get('button').trigger('click')
  expect(state.emitted('action')).toHaveLength(1)
  await state.setProps({ guestLabel: '登录后查看你的作品' })
  // The exact match proves that the usual lines are gone too, not only the button.
  expect(state.text()).toBe('登录后查看你的作品')
  expect(state.find('button').exists()).toBe(false)
})

it('tells of a broken header only while it is the current one', async () => {
  const backdrop = mount(MineHeroBackdrop, { props: { src: '/old.png', identityKey: 'lin' } })
  // Kept before the source changes, so that an error of the old picture can still be fired
  // afterwards.
  const old = backdrop.get('img').element
  await backdrop.setProps({ src: '/new.png' })
  old.dispatchEvent(new Event('error'))
  backdrop.get('img').element.dispatchEvent(new Event('error'))
  await nextTick()
  // One event with one argument: the late error of /old.png must not appear here.
  expect(backdrop.emitted('load-error')).toEqual([['/new.png']])
})
