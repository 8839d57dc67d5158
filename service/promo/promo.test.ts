// @vitest-environment node
import { createHash, randomUUID } from 'node:crypto'
import { beforeEach, expect, it } from 'vitest'
import { decodePromoCreation } from '@/features/promo/creations/creation-record'
import { createPromoAssetWorkbenchEndpoints } from '@/features/promo/workbench/api/endpoints'
import { createPromoProductionWorkbench } from '@/features/promo/workbench/controller/create-production-workbench'
import {
  decodePromoImagePayload,
  decodePromoPreview,
  decodePromoThumbnail,
} from '@/features/promo/workbench/records/image-payload'
import { decodePromoWorkspace } from '@/features/promo/workbench/records/workspace'
import { answer } from '../index'

const ROOT = '/api/v1/promo-creations'
const SOURCE = { work_id: 'story-bookshop', version_id: 'story-bookshop-v1', origin: 'mine' }
/**
 * 1000 is what a new PromoWorld asks for, so creation passes the policy check until a test changes
 * it.
 */
const POLICY = { points_policy: 'per-stage-v1', expected_initial_points: 1000 }

let world: string
let token: string

/**
 * Hands a request straight to the server's answer function. Without a body it is a GET, otherwise
 * a POST, unless a method is given. A string is sent as it is, so JSON that is already serialised
 * isn't encoded twice.
 */
async function ask(path: string, body?: unknown, method = body === undefined ? 'GET' : 'POST'): Promise<unknown> {
  const text = typeof body === 'string' || body === undefined ? body : JSON.stringify(body)
  const type = text === undefined ? undefined : { 'Content-Type': 'application/json' }
  const headers = { 'x-service-world': world, Authorization: `Bearer ${token}`, ...type }
  const request = { method, headers, body: text }
  const reply = await answer(new Request(`http://localhost${path}`, request), { isLocal: true })
  const record = (await reply.json()) as { data?: unknown; error?: { code: string } }
  // The server's code becomes the message, which lets a test match it with toThrow.
  if (!reply.ok)
    throw Object.assign(new Error(record.error?.code), { status: reply.status, serverCode: record.error?.code })
  // A reply without data, or with null as its data, comes back whole.
  return record.data ?? record
}

/**
 * Trades the refresh token of the dev sign-in for an access token and keeps that in the shared
 * variable, so later requests are made as this person.
 */
async function signIn(name: string): Promise<void> {
  const { refreshToken } = (await ask(`/dev/sign-in?as=${name}`)) as { refreshToken: string }
  const session = await ask('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
  token = (session as { accessToken: string }).accessToken
}

/**
 * Each call without a key asks for a new production, while a repeated key should bring back the
 * earlier one.
 */
const create = async (operationKey: string = randomUUID()) =>
  decodePromoCreation(await ask(ROOT, { ...SOURCE, ...POLICY, operation_key: operationKey }))
const read = async (id: string) => decodePromoCreation(await ask(`${ROOT}/${id}`))

/** The app's own workbench, which checks every record. */
function openWorkbench(id: string) {
  // The endpoints run on ask instead of the network. It has already unwrapped the reply, so the
  // data is wrapped again in the shape that they expect.
  const api = createPromoAssetWorkbenchEndpoints(
    async (path, options) => ({ data: await ask(path, options?.body, options?.method) }),
    id,
  )
  // Nothing is restored or remembered, so each workbench starts without earlier local state.
  const phone = { restore: () => null, remember: () => undefined, restoreInputs: () => null }
  const workbench = createPromoProductionWorkbench(id, {
    ...{ api, key: () => randomUUID(), check: () => undefined, ...phone, rememberInputs: () => undefined },
  })
  return { api, workbench }
}

beforeEach(async () => {
  // The world must be set before signing in, because ask sends it with each request. The old token
  // is cleared, so the sign-in doesn't carry the previous test's session.
  world = randomUUID()
  token = ''
  await signIn('linwan')
})

it('creates one production for one key, and tells after a while what its story needs', async () => {
  const first = await create('key')
  expect(first).toMatchObject({ requirements: null, assembly: { state: 'preparing' } })
  expect((await create('key')).id).toBe(first.id)
  // At this pace one real millisecond counts as 10,000, so the 6000 ms of preparing take 0.6 ms
  // and should be over by the next read.
  await ask('/dev/promos', { pace: 0.0001 })
  const prepared = await read(first.id)
  expect(prepared.revision).toBeGreaterThan(first.revision)
  expect(prepared.requirements?.bindings.map(({ kind }) => kind)).toEqual(
    expect.arrayContaining(['character_identity', 'character_look', 'prop', 'scene']),
  )
  // create still sends 1000 and uses a new key, so no known production is returned and the policy
  // check refuses it before the balance is looked at.
  await ask('/dev/promos', { initialPoints: 9000 })
  await expect(create()).rejects.toThrow('promo_review_points_policy_changed')
})

it('shows candidates whose pictures are what their names say, in each size', async () => {
  const { id } = await create()
  await ask('/dev/promos', { pace: 0.0001 })
  const { api, workbench } = openWorkbench(id)
  const { requirements } = decodePromoWorkspace(await api.workspace())
  // Only props and scenes are checked here; requirements for people are left out.
  for (const { requirement_id } of requirements.filter(({ kind }) => kind === 'prop' || kind === 'scene')) {
    const { items } = await workbench.candidates(requirement_id, null)
    expect(items.length).toBeGreaterThan(1)
    for (const { library_version, media } of items) {
      const [medium] = media
      // A missing picture fails the test instead of being skipped.
      if (!library_version || !medium) throw new Error('There is no picture')
      const order = { requirement_id, library_version, media_version_ref: medium.media_version_ref }
      const whole = decodePromoImagePayload(await api.candidateImage(order), medium)
      // The image comes as a data URL, with its base64 bytes after the comma. Their hash must be
      // the one that the candidate list announced.
      const bytes = Buffer.from(whole.url.split(',')[1] ?? '', 'base64')
      expect(createHash('sha256').update(bytes).digest('hex')).toBe(medium.sha256)
      // The smaller renditions are decoded against the same medium, but only the whole picture is
      // hashed.
      decodePromoPreview(await api.candidateImage({ ...order, rendition: 'preview' }), medium)
      decodePromoThumbnail(await api.candidateImage({ ...order, rendition: 'thumbnail' }), medium, true)
    }
  }
})
