/*
 * Runs the person client against the app from the test support, which records what is asked in
 * `app.asked`. The tests cover renewing a short token before a confirmation, which reads outlive a
 * new round, and names that are turned down before anything is sent.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { openPersonApp, type PersonApp } from '../../../../tests/support/person-library'
import { createPersonWorkbenchClient } from './person-client'

let app: PersonApp
beforeEach(() => void (app = openPersonApp()))
afterEach(() => app.close())

async function openClient() {
  const owner = await app.signIn('linwan')
  const productionId = await app.produce('direct')
  return { client: createPersonWorkbenchClient(productionId, owner), productionId }
}

// The client wants 120 s left for a confirmation: 100 s is too short, so a refresh goes first,
// while 300 s needs none.
it.each([
  [100, ['POST /api/v1/auth/refresh', 'POST person-uses']],
  [300, ['POST person-uses']],
])('confirms with a token that lasts: %i s are left', async (seconds, expected) => {
  const { client, productionId } = await openClient()
  const session = getConsumerSession()
  const accessExpiresAt = new Date(Date.now() + seconds * 1000).toISOString()
  session.setSession({
    accessToken: session.getAccessToken() ?? '',
    refreshToken: session.getRefreshToken(),
    accessExpiresAt,
  })
  const renewed = createPersonWorkbenchClient(productionId, String(app.signedIn()?.userId))
  // Empties the record, so that requests from signing in and producing don't count.
  app.asked.length = 0
  await renewed.api.confirm({ operation_key: 'key', view_ref: 'view', view_digest: 'a' }).catch(() => undefined)
  expect(app.asked.map((one) => one.replace(/\/api\/v2.*\//, ''))).toEqual(expected)
  // The client made before `setSession` no longer passes its check, which is why the confirmation
  // goes through a second one.
  expect(client.check).toThrow('登录状态已变化，请重新进入')
})

it('gives no person who was read before the library has changed, but every picture', async () => {
  const { client } = await openClient()
  const read = (kind: string) => {
    const reading = client.readDisplay([kind, 'one'], async () => (kind === 'person' ? { name: 'old' } : 'data:image/'))
    // The round moves on while the read is under way, since `readDisplay` has noted the old one
    // before it first waits.
    client.beginReadRound()
    return reading
  }
  await expect(read('person')).rejects.toThrow('inactive person read')
  expect(await read('person-image')).toBe('data:image/')
  // This loader can only fail, so a picture as the answer proves that it came from the cache.
  expect(await client.readDisplay(['person-image', 'one'], () => Promise.reject(new Error('asked again')))).toBe(
    'data:image/',
  )
})

it('asks only for what is named as it must be', async () => {
  const { client, productionId } = await openClient()
  app.asked.length = 0
  await expect(client.api.entry('a b')).rejects.toThrow('invalid person reference')
  // The path names `other` while `face` is asked for, so the two don't match.
  const path = app.pathOf(productionId, 'persons/one/media/base/other?rendition=thumbnail')
  const image = client.api.personImage('one', 'base', 'face', 'thumbnail', path)
  await expect(image).rejects.toThrow('invalid person image address')
  expect(app.asked).toEqual([])
})
