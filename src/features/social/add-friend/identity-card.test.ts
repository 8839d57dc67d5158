/*
 * Mounts the identity card with fake timers and follows its loading events: true while pictures
 * are awaited, false once they have loaded, have run out of time or aren't needed.
 */
import { mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import AddFriendIdentityCard from './AddFriendIdentityCard.vue'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

const profile = { displayName: '林晚', publicUserId: '218604913', avatarInitial: '林', qrReady: true }

function show(avatarUrl: string | null = 'https://media.tavlo.test/1.png') {
  const card = mount(AddFriendIdentityCard, {
    props: { profile: { ...profile, avatarUrl }, ownerState: 'ready', qrState: 'ready', qrImageSrc: 'data:,first' },
  })
  // code() looks the image up at each call, so it finds a replaced element. flat() turns the
  // argument lists into plain values, such as [true, false].
  return { card, code: () => card.find('img[src^="data:"]'), loading: () => card.emitted('loading')?.flat() }
}

it('waits ten seconds for its pictures, and does without them then', async () => {
  const { card, loading } = show()
  // Still waiting at 9.9 seconds, given up by 10.1. No load event is fired, so time alone ends the
  // wait.
  await vi.advanceTimersByTimeAsync(9_900)
  expect([loading(), card.get('button').attributes('aria-busy')]).toEqual([[true], 'true'])
  await vi.advanceTimersByTimeAsync(200)
  expect([loading(), card.text()]).toEqual([[true, false], '林我的Tavlo码林晚Tavlo号：218604913暂不可用'])
})

it('waits for the new code when the old one arrives late', async () => {
  // Without an avatar the code is the only picture to wait for.
  const { card, code, loading } = show(null)
  // Taken before the change, so its load event belongs to the first picture and must not end the
  // wait.
  const old = code()
  await card.setProps({ qrImageSrc: 'data:,second' })
  await old.trigger('load')
  expect(loading()).toEqual([true])
  await code().trigger('load')
  expect(loading()).toEqual([true, false])
})

it('waits for nothing when there is nobody to show', () => {
  const nobody = { displayName: '', publicUserId: '', avatarInitial: '', qrReady: false }
  const props = { profile: nobody, ownerState: 'error', qrState: 'error', qrImageSrc: '' } as const
  const card = mount(AddFriendIdentityCard, { props })
  expect([card.emitted('loading'), card.text()]).toEqual([[[false]], '我的Tavlo码资料暂不可用Tavlo号：—暂不可用'])
})
