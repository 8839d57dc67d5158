// @vitest-environment node
import { expect, it } from 'vitest'
import { decodeNotificationPage } from '@/features/social/inbox/inbox-pages'
import { openBackEnd } from '../../../tests/support/back-end'

/**
 * Signs somebody in and reads their news once before handing out the helpers. That first reading
 * writes the sample notices and records where each work stands, so newsSince shows only what
 * changed afterwards.
 */
async function open(name: string) {
  const { ask, signInAs } = openBackEnd()
  const { accessToken } = await signInAs(name)
  const headers = { Authorization: `Bearer ${accessToken}` }
  const call = (method: string, path: string, body?: object, more?: object) =>
    ask(method, path, body, { ...headers, ...more })
  async function readNews() {
    // Going through the client's own decoder means that a page of the wrong shape fails the test
    // with the decoder's reason.
    const page = decodeNotificationPage(await call('GET', '/api/v1/notifications?limit=100'), 0)
    if (!page.ok) throw new Error(page.reason)
    return page.data.items
  }
  const before = (await readNews()).length
  // Cutting by count works because this list is oldest first and new notices are added at its end.
  // The limit of 100 has to stay above the number of samples.
  return { call, newsSince: async () => (await readNews()).slice(before) }
}

const STORY = '/api/v1/novels/novel-sample-adopted'

// Both cases take the same steps and differ only in the title, which therefore decides whether the
// story is published or rejected.
it.each([
  ['大哥的半张车票', { kind: 'system', deepLinkKind: 'release', payload: { title: '作品已发布' } }],
  ['这个名字不通过', { kind: 'creation', deepLinkKind: 'novel', payload: { title: '审核未通过', type: 'review' } }],
])('tells an author once how a review has ended: %s', async (title, news) => {
  const { call, newsSince } = await open('heqingshan')
  await call('POST', '/dev/interviewer', { pace: 0 })
  const info = { title, authorName: '何老师', tags: ['兄弟'], intro: '他说到了再补。', expectedRevision: 2 }
  await call('PATCH', `${STORY}/story-info`, info, { 'Idempotency-Key': 'a' })
  await call('POST', `${STORY}/submit`, { expectedDraftSequence: 1 })
  expect(await newsSince()).toMatchObject([{ ...news, readAt: null }])
  // The second look must not add a notice, as the state is already stored as told.
  expect(await newsSince()).toHaveLength(1)
})

it('tells somebody of a reply to their comment', async () => {
  const { ask, signInAs } = openBackEnd()
  const [own, other] = [await signInAs('chenmo'), await signInAs('xiaoman')]
  const as = ({ accessToken }: typeof own) => ({ Authorization: `Bearer ${accessToken}` })
  const say = async (who: typeof own, body: string, parent?: string) => {
    const order = { release_id: 'drama-umbrella', kind: 'basic', body, parent_id: parent }
    return ((await ask('POST', '/api/v1/comments', order, as(who))) as { commentId: string }).commentId
  }
  const readNews = async () =>
    ((await ask('GET', '/api/v1/notifications/interactions', undefined, as(own))) as { items: object[] }).items[0]
  // The comment has to exist first, because its id is the parent of the reply.
  const comment = await say(own, '伞下的那场戏')
  const reply = await say(other, '我也看了三遍', comment)
  // The title speaks of a reply while the action is 'comment', as notifyOfWork stores it. The
  // commentId is that of the reply and not of the comment it answers. This list is newest first,
  // so the reply is items[0].
  expect(await readNews()).toMatchObject({ title: '收到回复', action: 'comment', comment: { commentId: reply } })
})

it('tells of a new follower who came before the first look, and no more once they are blocked', async () => {
  const { ask, signInAs } = openBackEnd()
  const [own, fan] = [await signInAs('linwan'), await signInAs('chujian')]
  const as = ({ accessToken }: typeof own) => ({ Authorization: `Bearer ${accessToken}` })
  const idOf = async (who: typeof own) =>
    ((await ask('GET', '/api/v1/auth/me', undefined, as(who))) as { userId: string }).userId
  const readFans = async () => {
    const page = decodeNotificationPage(await ask('GET', '/api/v1/notifications?limit=100', undefined, as(own)), 0)
    if (!page.ok) throw new Error(page.reason)
    // A follow notice leads to the fan's profile, so its resourceRef is the fan's user id.
    return page.data.items.flatMap(({ deepLinkKind, resourceRef }) => (deepLinkKind === 'profile' ? resourceRef : []))
  }
  const fanId = await idOf(fan)
  // The followed person hasn't asked for notifications yet. This notice is stored before the first
  // ones are written, and has to survive when writeFirstNotices starts the list anew.
  await ask('POST', '/api/v1/relationships/follow', { targetUserId: await idOf(own) }, as(fan))
  expect(await readFans()).toContain(fanId)
  await ask('PUT', `/api/v1/privacy/blacklist/${fanId}`, undefined, as(own))
  // The notice was readable a moment ago, so this shows that blocking also takes back what had
  // already been told.
  expect(await readFans()).not.toContain(fanId)
})

// The earnings notice is among the samples, and writeSamples leaves it out for people who aren't
// creators.
it.each([
  ['linwan', true],
  ['chujian', false],
])('tells only creators of earnings (%s)', async (name, isTold) => {
  const { ask, signInAs } = openBackEnd()
  const { accessToken } = await signInAs(name)
  const news = await ask('GET', '/api/v1/notifications?limit=100', undefined, {
    Authorization: `Bearer ${accessToken}`,
  })
  const { items } = news as { items: { kind: string }[] }
  expect(items.some(({ kind }) => kind === 'earnings')).toBe(isTold)
})
