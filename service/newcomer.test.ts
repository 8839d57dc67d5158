// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { expect, it } from 'vitest'
import { openBackEnd } from '../tests/support/back-end'
import type { CreationCall } from './creation/creation-call'
import { creationOf } from './creation/creation-world'
import { addSampleChats } from './creation/sample-chats'
import { isCreator } from './creators'
import { findSamplePerson } from './people'
import { submit } from './promo/films/film'
import { addFilm } from './promo/films/films'
import { promosIn } from './promo/promo-world'
import { createWorld } from './world'

type Reply = Record<string, string>

/** Somebody whose phone number nobody has used before. */
async function signUp() {
  // Sign-in takes three calls in this order: a challenge for the number, the code read from the
  // local tool that lists sent messages, and the login that joins both and yields the access
  // token.
  const { ask, send, signInAs } = openBackEnd()
  const phoneE164 = '+8613900000000'
  const order = { purpose: 'login', phoneE164, clientRequestId: 'first' }
  const { challengeId } = (await ask('POST', '/api/v1/auth/challenges', order)) as Reply
  const [sent] = (await ask('GET', '/dev/sms-codes')) as Reply[]
  const signIn = { phoneE164, challengeId, code: sent?.code }
  const { session } = (await ask('POST', '/api/v1/auth/login/code', signIn)) as { session: { accessToken: string } }
  const headers = { Authorization: `Bearer ${session.accessToken}` }
  /** Not every reply has the usual envelope. */
  const call = async (method: string, path: string, body?: object): Promise<Reply> => {
    const reply = (await (await send(method, path, body, headers)).json()) as { data?: Reply }
    // Replies without a `data` field are handed on as they are, so tests read both kinds in the
    // same way.
    return reply.data ?? (reply as Reply)
  }
  // Goes through `call`, so it finds `items` with or without the envelope.
  const list = async (path: string) => (await call('GET', path)).items as unknown as Reply[]

  return {
    /** What a guest reads. */
    visit: ask,
    signInAs,
    call,
    list,
    /** Tells a story to its end, and adopts it. */
    async tellStory(): Promise<string> {
      // Has to come before the chat, so that the interviewer's pace and road are set when the
      // first message arrives.
      await call('POST', '/dev/interviewer', { pace: 0, road: 'interview' })
      const { chatId } = await call('POST', '/api/v1/creation/chats', { operation: 'new' })
      for (const text of ['我想讲讲我外婆，她在灯笼巷修伞。', '结束采访', '开始整理', '开始吧']) {
        // A fresh id for each message keeps the four from being taken for repeats of one request.
        const message = { text, clientRequestId: randomUUID() }
        const { streamPath } = await call('POST', `/api/v1/creation/chats/${chatId}/messages`, message)
        // `text()` resolves only when the stream has ended, so the next message isn't sent while a
        // reply is still being written.
        await (await send('GET', `${streamPath}`, undefined, headers)).text()
      }
      // The account is new and has told one story, so the first entry is that story.
      const [story] = await list('/api/v1/novels')
      // Adopts the first draft; the sequence number names the draft that the caller means.
      await call('POST', `/api/v1/novels/${story?.assetId}/confirmation`, { expectedDraftSequence: 1 })
      return `${story?.assetId}`
    },
  }
}

it('begins with empty lists and a welcome', async () => {
  const { call, list } = await signUp()
  const lists = ['interviews', 'promo-videos', 'notifications/interactions']
  // The name is passed as the message of the assertion, so a failure tells which of the three
  // lists wasn't empty.
  for (const name of lists) expect(await list(`/api/v1/${name}`), name).toEqual([])
  // Letters of people whom one doesn't know have a place of their own.
  expect(await call('GET', '/api/v1/conversations')).toEqual({ items: [], strangerFolder: { count: 0, items: [] } })
  // `toMatchObject` with an array also checks its length, so the welcome has to be the only
  // notification, and unread.
  expect(await list('/api/v1/notifications')).toMatchObject([{ payload: { title: '欢迎来到 Tavlo' }, readAt: null }])
})

it('makes somebody a creator with their first published story, which brings no videos, persons or comments', async () => {
  const { call, list, tellStory } = await signUp()
  const assetId = await tellStory()
  // Adopting a story isn't enough. This check comes before the submission, so that the change
  // below can only be due to publishing.
  expect(await call('GET', '/api/v1/auth/me')).toMatchObject({ isCreator: false })
  await call('POST', `/api/v1/novels/${assetId}/submit`, { expectedDraftSequence: 1 })
  const { userId, ...account } = await call('GET', '/api/v1/auth/me')
  expect(account).toMatchObject({ isCreator: true })
  // The public profile has to agree with what the account reads about itself.
  expect(await call('GET', `/api/v1/profiles/${userId}`)).toMatchObject({ isCreator: true })
  expect(await list('/api/v1/promo-videos')).toEqual([])
  const [release] = await list('/api/v1/releases')
  // The release exists only after the submission, and its comments are looked up by the release's
  // id, not the novel's.
  expect(await list(`/api/v1/comments?release_id=${release?.releaseId}`)).toEqual([])

  // A promo is made from one confirmed version of the story, so its id is read first.
  const { versionId } = await call('GET', `/api/v1/novels/${assetId}/confirmation`)
  const wish = { work_id: assetId, version_id: versionId, points_policy: 'per-stage-v1', operation_key: 'first' }
  const { id } = await call('POST', '/api/v1/promo-creations', wish)
  // Skips 20 seconds of the promo's making instead of waiting for them, so that its workbench can
  // be read.
  await call('POST', '/dev/promos', { skipSeconds: 20 })
  const workbench = `/api/v2/promo-creations/${id}/asset-workbench`
  // The workbench of a newcomer must not offer persons or props that belong to sample data.
  expect(await list(`${workbench}/persons`)).toEqual([])
  expect(await call('GET', `${workbench}/entry?requirement_id=prop-1`)).toMatchObject({
    display: { page: { items: [] } },
  })
})

it('lets everybody find a story that was just published, unless it is for friends only', async () => {
  const { visit, signInAs, call, tellStory } = await signUp()
  const assetId = await tellStory()
  await call('POST', `/api/v1/novels/${assetId}/submit`, { expectedDraftSequence: 1 })
  const { userId } = await call('GET', '/api/v1/auth/me')
  const progress = `/api/v1/novels/${assetId}/progress`
  // The title is taken out because the interviewer's story decides it; it serves below as the
  // search text and as the expected title.
  const { title, ...standing } = await call('GET', progress)
  expect(standing).toMatchObject({ published: true, promoReady: false, readCountLabel: '0', stageDone: 2 })

  const seen = [{ publicContentCard: { title, ownerUserId: userId } }]
  const search = () => visit('GET', `/api/v1/feed?query=${encodeURIComponent(`${title}`)}`)
  const readProfile = () => visit('GET', `/api/v1/profiles/${userId}`)
  // The fan is a second account in the same back end. Search and profile are read as a guest,
  // while the followed feed needs the fan's token.
  const { accessToken } = await signInAs('chujian')
  const fan = { Authorization: `Bearer ${accessToken}` }
  // Without following, the fan's feed would be empty from the start and the last check would prove
  // nothing.
  await visit('POST', '/api/v1/relationships/follow', { targetUserId: userId }, fan)
  const readFollowed = () => visit('GET', '/api/v1/feed?feed_type=following', undefined, fan)
  // A function, not a value, because the same three places are read before and after the change.
  const lists = async () => [await search(), await readProfile(), await readFollowed()]
  expect(await lists()).toMatchObject([{ items: seen }, { releases: seen }, { items: seen }])
  const change = { title, authorName: '', tags: [], release_preset: 'friends' }
  // Only `release_preset` matters here. The fan follows the teller but isn't followed back, so a
  // story for friends disappears from the fan's feed as well.
  await call('PATCH', `/api/v1/novels/${assetId}/metadata`, { expectedRevision: 1, patch: change })
  expect(await lists()).toMatchObject([{ items: [] }, { releases: [] }, { items: [] }])
})

it('makes somebody a creator once the review of their promo video has ended', () => {
  const world = createWorld()
  const account = world.accounts.get(findSamplePerson('chujian')?.userId ?? '')!
  // Only the creation world and the account are filled in; the cast stands for the rest of a call,
  // which this test doesn't build.
  const call = { creation: creationOf(world, addSampleChats), account } as CreationCall
  const promos = promosIn(call.creation)
  submit(promos, addFilm(call, { novelVersionId: 'own-v1', starringMode: 'self' }))
  // Checked right after the submission, while the review is still running.
  expect(isCreator(world, account)).toBe(false)
  // Moves the clock of the promos 30 seconds ahead, which ends the review without waiting.
  // `isCreator` is then asked again with the same world and account.
  promos.paced.atMs += 30_000
  expect(isCreator(world, account)).toBe(true)
})
