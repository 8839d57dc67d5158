/*
 * Drives the promo back end inside the test process: each request goes straight to `answer`, with
 * no network between. The world's name and the access token are module state that `ask` puts into
 * the headers, so `openWorld` has to run before the other helpers. Creations pass through the
 * app's own decoder on the way back.
 */
import { randomUUID } from 'node:crypto'
import { decodePromoCreation } from '@/features/promo/creations/creation-record'
import { createPromoAssetWorkbenchEndpoints } from '@/features/promo/workbench/api/endpoints'
import { createPromoProductionWorkbench } from '@/features/promo/workbench/controller/create-production-workbench'
import type { PromoVersionRef } from '@/features/promo/workbench/records/fields'
import { answer } from '../index'

export const ROOT = '/api/v1/promo-creations'
const SOURCE = { work_id: 'story-bookshop', version_id: 'story-bookshop-v1', origin: 'mine' }
const POLICY = { points_policy: 'per-stage-v1', expected_initial_points: 1000 }

let world: string
let token: string

/**
 * Gives null for a 204 and throws for a refusal, with `status` and `serverCode` on the error for a
 * test to look at.
 */
export async function ask(
  path: string,
  body?: unknown,
  method = body === undefined ? 'GET' : 'POST',
): Promise<unknown> {
  // A string is sent as it stands, so a test can also send a body that is not valid JSON.
  const text = typeof body === 'string' || body === undefined ? body : JSON.stringify(body)
  const type = text === undefined ? undefined : { 'Content-Type': 'application/json' }
  const headers = { 'x-service-world': world, Authorization: `Bearer ${token}`, ...type }
  const request = { method, headers, body: text }
  const reply = await answer(new Request(`http://localhost${path}`, request), { isLocal: true })
  if (reply.status === 204) return null
  const record = (await reply.json()) as { data?: unknown; error?: { code: string } }
  if (!reply.ok)
    throw Object.assign(new Error(record.error?.code), { status: reply.status, serverCode: record.error?.code })
  // A reply without `data`, or with `data: null`, comes back as the whole record.
  return record.data ?? record
}

/**
 * Takes two calls: the first gives a refresh token for the name, the second exchanges it for the
 * access token that later calls carry.
 */
export async function signIn(name: string): Promise<void> {
  const { refreshToken } = (await ask(`/dev/sign-in?as=${name}`)) as { refreshToken: string }
  const session = await ask('/api/v1/auth/refresh', { refreshToken, clientChannel: 'native' })
  token = (session as { accessToken: string }).accessToken
}

/**
 * Each call has a fresh key unless the test passes one to repeat an order.
 */
export const create = async (operationKey: string = randomUUID()) =>
  decodePromoCreation(await ask(ROOT, { ...SOURCE, ...POLICY, operation_key: operationKey }))

export const skip = (skipSeconds: number) => ask('/dev/promos', { skipSeconds })

/** A production whose story has been read. */
export async function prepare(): Promise<string> {
  const { id } = await create()
  await skip(20)
  return id
}
export const read = async (id: string) => decodePromoCreation(await ask(`${ROOT}/${id}`))

/** The app's own workbench, which checks every record. */
export function openWorkbench(id: string) {
  // `ask` has already unwrapped the reply, so it is wrapped in `data` again for the endpoints.
  const api = createPromoAssetWorkbenchEndpoints(
    async (path, options) => ({ data: await ask(path, options?.body, options?.method) }),
    id,
  )
  // Nothing is stored or restored, so each workbench starts without a memory of earlier ones.
  const phone = { restore: () => null, remember: () => undefined, restoreInputs: () => null }
  const workbench = createPromoProductionWorkbench(id, {
    api,
    key: () => randomUUID(),
    check: () => undefined,
    ...phone,
    rememberInputs: () => undefined,
  })
  return { api, workbench }
}

/** A back end of its own for each test. */
export async function openWorld(): Promise<void> {
  world = randomUUID()
  // Cleared so that the sign-in does not carry a token from the world before.
  token = ''
  await signIn('linwan')
}

export interface Progress {
  stage: string
  handoff?: PromoVersionRef
  generation_progress?: object
}
