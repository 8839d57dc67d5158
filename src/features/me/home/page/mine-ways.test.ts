/*
 * Checks `premiereWay` against premieres whose state may no longer fit the action on their card.
 * Each row gives a status, an action and the page expected, where undefined means that the way
 * must be null. A cancelled premiere without a known video is tested apart, because it gives words
 * instead of a page.
 */
import { expect, it } from 'vitest'
import type { MyPremiereItem } from '@/features/launch/apply/my-premieres'
import type { PremiereActionKind } from '../cards/premiere-card'
import { premiereWay } from './mine-ways'

/**
 * The space in the id is there on purpose: the expected addresses hold `p%201`, which shows that
 * ids are encoded.
 */
const premiereOf = (status: MyPremiereItem['status'], dramaId?: string): MyPremiereItem => ({
  id: 'p 1',
  dramaId,
  dramaTitle: '雨夜',
  status,
  slotLabel: '',
  deadlineAt: '',
  assistCount: 0,
  threshold: 3,
  remain: 3,
  cancelReason: null,
  watchReserveCount: null,
})

// The card may have been drawn before the premiere went on.
it.each<[MyPremiereItem['status'], Exclude<PremiereActionKind, 'enter'>, string | undefined]>([
  ['booking', 'invite-support', '/pages/launch/launch-invite-settings?premiereId=p%201'],
  ['scheduled', 'invite-support', undefined],
  ['booking', 'invite-watch', undefined],
  ['scheduled', 'invite-watch', '/pages/launch/my-launch-invite-watch?premiereId=p%201'],
  ['live', 'invite-watch', undefined],
  ['cancelled', 'reapply', '/pages/launch/conference-apply?dramaId=d1'],
  ['ended', 'reapply', undefined],
])('leads on from a premiere that is %s by "%s" only when that is possible', (status, action, page) => {
  expect(premiereWay(premiereOf(status, 'd1'), action)).toEqual(page ? { page } : null)
})

it('says so when nobody knows which video a cancelled premiere was for', () => {
  // No `dramaId` is passed here, while the action does fit the status. So the answer is a message
  // and not null.
  expect(premiereWay(premiereOf('cancelled'), 'reapply')).toEqual({ say: '作品信息暂不可用，请稍后重试' })
})
