/*
 * Holds the lag to its rule: a write is answered at once, and reads show it only 0.8 s later. Most
 * tests go through the whole back end with `ask`; the last one calls `answerLagging` directly on a
 * bare world. Real time passes in them, so the reads right after a write must come within 800 ms
 * of it.
 */
import { setTimeout as pause } from 'node:timers/promises'
import { expect, it } from 'vitest'
import { openBackEnd } from '../tests/support/back-end'
import { answerLagging, setLagging } from './lagging'
import { findSamplePerson } from './people'
import { createWorld, type World } from './world'

it('answers reads as things stood 0.8 s ago, and writes at once', async () => {
  const { ask, signInAs } = openBackEnd()
  await ask('PUT', '/dev/faults', { mood: 'lagging' })
  const { accessToken } = await signInAs('linwan')
  const headers = { Authorization: `Bearer ${accessToken}` }
  const { userId: targetUserId } = findSamplePerson('sangyu') ?? {}
  const readRequests = async () =>
    JSON.stringify(await ask('GET', '/api/v1/friend-requests', undefined, headers)).includes(String(targetUserId))

  expect(await readRequests()).toBe(false)
  const sent = await ask('POST', '/api/v1/friend-requests', { targetUserId }, headers)
  expect(sent).toMatchObject({ state: 'pending' })
  expect(await readRequests()).toBe(false)
  // By default `expect.poll` asks again every 50 ms for up to a second, just longer than the lag.
  await expect.poll(readRequests).toBe(true)
})

it.each([
  ['the feed', '/api/v1/feed?limit=50', 'PUT', '/api/v1/comments/block-author/drama-ferryman', {}],
  [
    'a wish',
    '/api/v1/wishes/me?release_id=story-bookshop',
    'POST',
    '/api/v1/wishes',
    { releaseId: 'story-bookshop', enabled: true },
  ],
])('lags behind also with %s', async (_name, read, method, path, change) => {
  const { ask, signInAs } = openBackEnd()
  await ask('PUT', '/dev/faults', { mood: 'lagging' })
  const { accessToken } = await signInAs('linwan')
  const headers = { Authorization: `Bearer ${accessToken}` }
  // Only these fields are compared, so that others which may differ from read to read can't upset
  // the test.
  const readWhatStands = async () =>
    JSON.stringify(await ask('GET', read, undefined, headers)).match(/"(feedItemId|wished)":[^,}]+/g)
  const before = await readWhatStands()
  await ask(method, path, change, headers)
  expect(await readWhatStands()).toEqual(before)
  await expect.poll(readWhatStands).not.toEqual(before)
})

it('gives samples that are first looked for right after a write the ids that they keep', async () => {
  const { ask, signInAs } = openBackEnd()
  await ask('PUT', '/dev/faults', { mood: 'lagging' })
  const { accessToken } = await signInAs('linwan')
  const read = () => ask('GET', '/api/v1/creator/mine-stories', undefined, { Authorization: `Bearer ${accessToken}` })
  const first = await read()
  // Ends the lag, so the second read comes from the live world. Had the first one's samples been
  // made up in a copy and left there, their ids would differ now.
  await ask('PUT', '/dev/faults', { mood: 'best' })
  expect(await read()).toEqual(first)
})

it('knows of a change after a second also when a longer one was under way', async () => {
  const world = createWorld()
  setLagging(world, true)
  const call = (method: string, answer: (asked: World) => Promise<Response> | Response) =>
    answerLagging(new Request('http://localhost/api/v1/things', { method }), world, async (asked) => answer(asked))
  // Starts first, so its copy of the world lacks `ana`, and ends at about 700 ms, long after the
  // short write below.
  const long = call('POST', () => pause(700, new Response()))
  await call('POST', ({ aiConsents }) => (aiConsents.add('ana'), new Response()))
  await long
  // At about 900 ms the short write is more than 800 ms old, the long one only 200. The copy from
  // before the long one must no longer be used, or `ana` would be missing.
  await pause(200)
  const read = await call('GET', ({ aiConsents }) => Response.json(aiConsents.has('ana')))
  expect(await read.json()).toBe(true)
})
