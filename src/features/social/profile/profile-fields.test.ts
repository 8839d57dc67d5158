/*
 * Pins down how a region is shortened, which labels and stops the two relation buttons get, and
 * what a tap answers.
 */
import { expect, it } from 'vitest'
import { answerTap, describeRelation, regionLabel, type ProfileRelation } from './profile-fields'

// A city wins over the province before it and the district after it, and blank parts leave an
// empty label.
it.each([
  ['广东省/深圳市/南山区', '深圳'],
  ['浙江省', '浙江'],
  ['北京市', '北京'],
  [' / ', ''],
])('calls %s by its name', (region, label) => {
  expect(regionLabel(region)).toBe(label)
})

// Each row gives a relation, then the labels and the disabled flags, follow before friend. An
// empty relation isn't known yet, hence the neutral wording. Friendship stops only the friend
// button, while anything under way stops both.
it.each<[ProfileRelation, [follow: string, friend: string], [isFollowStopped: boolean, isFriendStopped: boolean]]>([
  [{}, ['关注', '好友申请'], [false, false]],
  [{ relationshipKnown: true, relationshipLocked: true }, ['加关注', '加好友'], [true, true]],
  [{ followed: true, isFriend: true }, ['已关注', '已成好友'], [false, true]],
  [{ followed: true, removingRelation: 'follow' }, ['取消中…', '好友申请'], [true, true]],
  [{ friendRequested: true, followPending: true }, ['关注中…', '已申请'], [true, true]],
  // One's own buttons explain themselves.
  [{ isSelf: true, followed: true, relationshipLocked: true }, ['加关注', '加好友'], [false, false]],
  [{ previewOnly: true }, ['加关注', '加好友'], [true, true]],
])('names both buttons: %j', (relation, labels, stopped) => {
  const { follow, friend } = describeRelation(relation)
  expect([follow.label, friend.label]).toEqual(labels)
  expect([follow.disabled, friend.disabled]).toEqual(stopped)
})

it('explains a tap on one’s own profile, and does nothing in a preview', () => {
  expect(answerTap('message', { isSelf: true })).toEqual({ says: '这是你自己的主页，无法给自己发私信' })
  expect(answerTap('message', { previewOnly: true })).toBeNull()
  expect(answerTap('follow', { relationshipLocked: true })).toBeNull()
  // A locked relationship stops changes to it, but not messages.
  expect(answerTap('message', { relationshipLocked: true })).toEqual({ asks: 'message' })
})
