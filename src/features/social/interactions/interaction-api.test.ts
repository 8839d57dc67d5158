import { afterEach, beforeEach, expect, it } from 'vitest'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { fetchInteractionNotifications } from './interaction-api'

let app: AccountApp
let reply: { data?: unknown; status?: number; error?: string }
let notifications: object[]
beforeEach(() => {
  notifications = []
  app = openAccountApp({
    '/api/v1/notifications/interactions': () => reply,
    '/api/v1/notifications': () => ({ data: { items: notifications, nextCursor: null } }),
  })
  signInAs('linwan')
})
afterEach(() => app.close())

const actor = { userId: 'u', displayName: '陈默', relationship: null }
const content = { releaseId: 'r', kind: 'drama', title: '雨夜' }
/**
 * `like(5)` has the id `n5`. `more` is spread last, so it can replace any field, as the repeated
 * id `n5` below does.
 */
const like = (cursor: number, more: object = {}) => ({
  notificationId: `n${cursor}`,
  cursor,
  action: 'like',
  readAt: null,
  actor,
  content,
  ...more,
})

// The columns are name, rows, next cursor and whether the page is taken. Cursors 5 and 3 with next
// cursor 3 pass, because 3 is the last row's cursor; next cursor 4 fails for the same rows.
it.each<[string, object[], number | null, boolean]>([
  ['two rows', [like(5), like(3)], 3, true],
  ['nothing', [], null, true],
  ['an actor that is a text', [like(5, { actor: '陈默' })], null, true],
  [
    'a comment of a kind that newer versions know',
    [like(5, { action: 'comment', comment: { commentId: 'c', body: '好', kind: 'question' } })],
    null,
    true,
  ],
  ['rows out of order', [like(3), like(5)], null, false],
  ['a row twice', [like(5), like(3, { notificationId: 'n5' })], null, false],
  ['a new follower', [like(5, { action: 'follow' })], null, false],
  [
    'a comment on nothing',
    [like(5, { content: null, comment: { commentId: 'c', body: '好', kind: 'basic' } })],
    null,
    false,
  ],
  ['an actor of whom nothing is said', [like(5, { actor: { userId: 'u', displayName: '陈默' } })], null, false],
  ['another next page than that below', [like(5), like(3)], 4, false],
  ['a next page below nothing', [], 3, false],
])('takes a page whole or not at all: %s', async (_name, items, nextCursor, isTaken) => {
  reply = { data: { items, nextCursor } }
  const result = await fetchInteractionNotifications({ tab: 'feed' })
  expect(result).toMatchObject(isTaken ? { ok: true } : { kind: 'invalid', message: '互动消息数据暂不可用，请重试' })
})

// Of the five, 2 falls out for its profile link and 3 for its share action. That leaves 5, 4 and
// 1, so a limit of 2 gives 5 and 4 with next cursor 4. Asking before 4 leaves only 1, and the list
// ends.
it('finds the same among all notifications where the server has no list of them', async () => {
  reply = { status: 404, error: 'route_missing' }
  const notice = (cursor: number, title: string, more: object = {}) => ({
    notificationId: `n${cursor}`,
    cursor,
    kind: 'interaction',
    deepLinkKind: 'release',
    resourceRef: 'r',
    payload: { title, body: ' ' },
    readAt: null,
    createdAt: null,
    ...more,
  })
  notifications = [
    notice(1, '收到献花'),
    notice(2, '新增关注', { deepLinkKind: 'profile' }),
    notice(3, '有人转发', { payload: { action: 'share' } }),
    notice(4, '上周的故事', { resourceRef: null }),
    notice(5, '收到点赞'),
  ]
  expect(await fetchInteractionNotifications({ tab: 'feed', limit: 2 })).toMatchObject({
    data: {
      items: [
        { action: 'like', body: '收到一条互动提醒', canOpenDetail: true },
        { action: 'unknown', canOpenDetail: false },
      ],
      nextCursor: 4,
    },
  })
  expect(await fetchInteractionNotifications({ tab: 'feed', limit: 2, beforeCursor: 4 })).toMatchObject({
    data: { items: [{ action: 'flower' }], nextCursor: null },
  })
  // Followers have no such detour, so the same 404 is told as a failure.
  expect(await fetchInteractionNotifications({ tab: 'followers' })).toMatchObject({
    message: '互动消息暂时无法加载，请稍后重试',
  })
})
