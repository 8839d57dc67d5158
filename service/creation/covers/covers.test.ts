// @vitest-environment node
import { randomUUID } from 'node:crypto'
import { beforeEach, expect, it, vi } from 'vitest'
import { answer } from '../../index'

/**
 * The tests share this one story. Its record already has a cover with source 'upload', which the
 * first test relies on.
 */
const STORY = '/api/v1/novels/novel-sample-adopted'
/**
 * Set afresh before each test and sent with each request as x-service-world, so that drawings,
 * keys and points of one test don't reach the next.
 */
let world: string
let token: string

/**
 * The caller's headers are spread last and so win over the two defaults. No Content-Type is set
 * here, because a FormData body needs the one that Request writes itself, with the boundary in it.
 */
async function send(path: string, { headers, ...request }: RequestInit = {}): Promise<Response> {
  const all = { 'x-service-world': world, Authorization: `Bearer ${token}`, ...(headers as Record<string, string>) }
  return answer(new Request(`http://localhost${path}`, { ...request, headers: all }), { isLocal: true })
}

/**
 * With a body it posts JSON, without one it gets. A refusal doesn't throw: its error comes back in
 * place of the data, so a test can read `code` from the result.
 */
async function ask(path: string, body?: object, headers = {}): Promise<Record<string, unknown>> {
  const json = {
    method: 'POST',
    body: JSON.stringify(body),
    headers: { 'Content-Type': 'application/json', ...headers },
  }
  const { data, error } = (await (await send(path, body ? json : { headers })).json()) as Record<
    'data' | 'error',
    Record<string, unknown>
  >
  return data ?? error
}

// The order matters: the sign-in gives only a refresh token, which has to be traded for the access
// token that later calls carry. Pace 0 comes last and shortens the wait of a drawing to 4000 * 0
// ms.
beforeEach(async () => {
  world = randomUUID()
  const { refreshToken } = await ask('/dev/sign-in?as=heqingshan')
  const session = await ask('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
  token = String(session.accessToken)
  await ask('/dev/interviewer', { pace: 0 })
})

const paid = (key: string) => ({ 'Idempotency-Key': key, 'X-Model-Billing-Policy-Version': '1' })
const statusOf = async (key: string) => (await ask(`${STORY}/cover-generation-status?requestKey=${key}`)).state
const points = async () => (await ask('/dev/points')).heqingshan

it('draws one cover for one key and one price, and keeps it until its author has decided', async () => {
  const before = Number(await points())
  expect(await statusOf('k1')).toBe('not_found')
  // Both requests are under way at once. The first stores its drawing under the key before it
  // waits, so the second finds that one and gets the same result; the points fall by 30, not by
  // 60.
  const drawn = await Promise.all([1, 2].map(() => ask(`${STORY}/cover:generate`, {}, paid('k1'))))
  expect(drawn[0]).toEqual(drawn[1])
  expect([await statusOf('k1'), await points()]).toEqual(['succeeded', before - 30])
  const { candidateMediaId, metadataRevision } = drawn[0] ?? {}
  // The source is still that of the cover in place, since a candidate doesn't replace it before it
  // is confirmed.
  expect(await ask(STORY)).toMatchObject({ coverCandidateMediaId: candidateMediaId, coverSource: 'upload' })

  const decision = { candidateMediaId }
  // Confirming twice has to give the same answer. The revision is one above the drawn one both
  // times, so the repeat must not count it up again.
  for (const _told of [1, 2]) {
    expect(await ask(`${STORY}/cover:confirm`, decision)).toMatchObject({
      mediaId: candidateMediaId,
      candidate: false,
      metadataRevision: Number(metadataRevision) + 1,
    })
  }
  // The picture's public address is turned into the local path under which `answer` serves it.
  const address = String((await ask(STORY)).coverUrl).replace('https://media.tavlo.test', '/media')
  expect(await (await send(address)).text()).toMatch(/^<svg.*<\/svg>$/s)
})

it('goes on drawing when nobody listens any more', async () => {
  // The drawing is made, but its answer gets lost. What became of it can then be learnt only by
  // asking for the key's status.
  await ask('/dev/faults', { path: `${STORY}/cover:generate`, does: 'drop-answer' })
  await send(`${STORY}/cover:generate`, { method: 'POST', headers: paid('k2') })
  // Polls, because no promise in the test tells when the drawing has ended.
  await vi.waitFor(async () => expect(await statusOf('k2')).toBe('succeeded'))
  expect((await ask(`${STORY}/cover:discard`, { candidateMediaId: null })).code).toBeUndefined()
  expect(await ask(STORY)).toMatchObject({ coverCandidateMediaId: null })
})

it('offers candidates for the details as they are, and tells when none was drawn', async () => {
  const path = `${STORY}/story-info/cover-candidates:generate`
  const { metadataRevision } = await ask(STORY)
  // Refused for its outdated revision. The same key k3 succeeds two lines further on, so a refusal
  // must not use up the key.
  expect((await ask(path, {}, { ...paid('k3'), 'X-Story-Info-Revision': '99' })).code).toBe('version_conflict')
  const headers = { 'X-Story-Info-Revision': String(metadataRevision) }
  expect(await ask(path, {}, { ...paid('k3'), ...headers })).toMatchObject({ coverSource: 'ai', metadataRevision })
  // Holds for the next drawing only. Its answer isn't looked at below; the failure has to show in
  // the status of k4.
  await ask('/dev/interviewer', { coverFails: true })
  await ask(path, {}, { ...paid('k4'), ...headers })
  expect(await statusOf('k4')).toBe('failed')
})

it('takes a picture from a phone, and nothing else', async () => {
  const upload = (bytes: string, path = 'cover', headers = {}) => {
    const body = new FormData()
    body.set('file', new File([Buffer.from(bytes, 'latin1')], 'cover.png'))
    return send(`${STORY}/${path}`, { method: 'POST', body, headers })
  }
  expect((await upload('<svg/>')).status).toBe(422)
  const { data } = (await (await upload('\u0089PNG ...')).json()) as { data: { mediaId: string } }
  expect(await ask(STORY)).toMatchObject({ coverMediaId: data.mediaId, coverSource: 'upload' })
  expect((await send(`/media/covers/${data.mediaId}`)).headers.get('Content-Type')).toBe('image/png')

  // The revision is read once, after the upload above, so both proposals send identical headers.
  // With the same key the second must repeat the first one's answer, media id included.
  const headers = { 'Idempotency-Key': 'u1', 'X-Story-Info-Revision': String((await ask(STORY)).metadataRevision) }
  const propose = async () => (await upload('\u0089PNG ...', 'story-info/cover-candidates/upload', headers)).json()
  expect(await propose()).toEqual(await propose())
})
