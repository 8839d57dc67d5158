// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { expect, it } from 'vitest'
import { answer } from '../../index'

const STORY = '/api/v1/novels/novel-sample-adopted'
const INFO = { title: '半张车票', authorName: '何老师', tags: ['兄弟'], intro: '他说到了再补。' }

/** A back end of its own, asked by different people. */
function openService() {
  const world = randomUUID()

  async function ask(call: string, body?: object, headers: Record<string, string> = {}) {
    // The method and the path come as one string, parted at the space: "GET /a" gives GET and /a.
    const [method = '', path = ''] = call.split(' ')
    const content = body && { body: JSON.stringify(body), headers: { 'Content-Type': 'application/json' } }
    // The headers of the caller come last, so they add to the world and content type or replace
    // them.
    const init = { ...content, method, headers: { 'x-service-world': world, ...content?.headers, ...headers } }
    const request = new Request(`http://localhost${path}`, init)
    const reply = (await (await answer(request, { isLocal: true })).json()) as { data?: object; error?: object }
    // Data and error are laid into one object, so a test finds the code of a refusal where it
    // would find a field.
    return { ...reply.data, ...reply.error } as Record<string, unknown>
  }

  async function signIn(name: string) {
    const { refreshToken } = await ask(`GET /dev/sign-in?as=${name}`)
    const session = await ask('POST /api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
    const Authorization = `Bearer ${String(session.accessToken)}`
    // Gives a form of ask that is bound to this session, so people of the same world can be asked
    // side by side.
    return (call: string, body?: object, headers?: Record<string, string>) =>
      ask(call, body, { Authorization, ...headers })
  }

  return { ask, signIn }
}

it('saves once under one key, and lets nobody write over what they have not seen', async () => {
  const teller = await openService().signIn('heqingshan')
  // Each case differs from the one before in the key, the revision or the title, so the order of
  // the calls matters.
  const save = (key: string, expectedRevision: number, title = INFO.title) =>
    teller(`PATCH ${STORY}/story-info`, { ...INFO, title, expectedRevision }, { 'Idempotency-Key': key })
  expect(await save('a', 2)).toMatchObject({ metadataRevision: 3 })
  // Sent again under its key, the save gets its first answer, though revision 2 is outdated by
  // now.
  expect(await save('a', 2)).toMatchObject({ metadataRevision: 3 })
  expect(await save('a', 2, '另一个名字')).toMatchObject({ code: 'idempotency_conflict' })
  // The new key makes this a new write, so now the old revision is what stops it.
  expect(await save('b', 2, '另一个名字')).toMatchObject({ code: 'version_conflict' })
  // One character is below the least of two. Revision 3 has to be right here, because it is
  // checked before the title.
  expect(await save('c', 3, '名')).toMatchObject({ code: 'invalid_title' })
  expect(await teller(`GET ${STORY}`)).toMatchObject({ metadata: INFO, metadataRevision: 3 })
})

it('publishes a story that has passed its review, for everybody and as it was then', async () => {
  const { ask, signIn } = openService()
  const teller = await signIn('heqingshan')
  // Pace 0 makes the review due at once, so the next read finds it decided.
  await ask('POST /dev/interviewer', { pace: 0 })
  await teller(`POST ${STORY}/submit`, { expectedDraftSequence: 1 })
  const { releaseId, reviewState } = await teller(`GET ${STORY}/confirmation`)
  expect(reviewState).toBe('published')
  // Changes the title and tags after the release; a guest must go on seeing the earlier ones.
  await teller(`PATCH ${STORY}/story-info`, { ...INFO, expectedRevision: 2 }, { 'Idempotency-Key': 'later' })

  // Asked without a token, as a reader who isn't signed in.
  const guest = await ask(`GET /api/v1/releases/${String(releaseId)}`)
  expect(guest).toMatchObject({ isOwn: false, publicContentCard: { title: '大哥的半张车票', tags: ['亲情', '回忆'] } })
  const { chapters } = await ask(`GET /api/v1/releases/${String(releaseId)}/chapters`)
  expect(chapters).toHaveLength(Number((guest.novelDetail as { chapterCount: number }).chapterCount))
})

it('says why a story has not passed', async () => {
  const { ask, signIn } = openService()
  const teller = await signIn('heqingshan')
  await ask('POST /dev/interviewer', { pace: 0 })
  // Holds the refused word and is short enough to be saved, so only the review can turn it down.
  const title = '这个名字不通过'
  await teller(`PATCH ${STORY}/story-info`, { ...INFO, title, expectedRevision: 2 }, { 'Idempotency-Key': 'a' })
  await teller(`POST ${STORY}/submit`, { expectedDraftSequence: 1 })
  const confirmation = await teller(`GET ${STORY}/confirmation`)
  // There was no release before, and a rejection makes none, so the id stays null.
  expect(confirmation).toMatchObject({
    reviewState: 'rejected',
    releaseId: null,
    reviewReason: expect.stringContaining('不通过'),
  })
})
