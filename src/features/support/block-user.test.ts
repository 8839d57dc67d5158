/*
 * Checks which path a block goes to and when it counts as failed, with a real request client on
 * top of a test service that gives a fixed answer.
 */
import { expect, it } from 'vitest'
import { createRequestClient } from '@/api/request-client'
import { createSessionHolder } from '@/api/session-holder'
import { createTestService } from '@/api/test-service'
import { blockUser, type BlockTarget } from './block-user'

/**
 * Blocks the author of comment c1 on release r1 unless `changes` says otherwise, and gives the
 * path of the first request.
 */
async function block(changes: Partial<BlockTarget>, data: object = { blocked: true }): Promise<string | undefined> {
  const { fetcher, sent } = createTestService(() => ({ body: { data } }))
  const session = createSessionHolder('consumer')
  const client = createRequestClient({ channel: 'web', apiBaseUrl: 'https://api.tavlo.example', session, fetcher })
  await blockUser({ source: 'comment', targetId: 'r1/c1', userId: '', ...changes }, async () => client)
  return sent[0]?.path
}

it('names the author by what they wrote, and others by their id', async () => {
  // An unencoded "+" in a query would be read as a space, which would change the token.
  expect(await block({ capabilityToken: 'a+b' })).toBe('/api/v1/comments/block-author/r1?comment_id=c1&t=a%2Bb')
  // Who has written it may be nobody's business.
  const unnamed = { blocked: true, userId: null }
  // Without a comment or a token the path has no query at all.
  expect(await block({ source: 'release', targetId: 'r1' }, unnamed)).toBe('/api/v1/comments/block-author/r1')
  const confirmed = { blocked: true, userId: 'u/1' }
  // On this route the reply has to repeat the id, and the "/" within it must not split the path.
  expect(await block({ source: 'profile', userId: 'u/1' }, confirmed)).toBe('/api/v1/privacy/blacklist/u%2F1')
})

it.each([
  ['a comment without its id', { targetId: 'r1' }, {}, 'block_target_missing'],
  ['a reply that says no', {}, { blocked: false }, 'received false'],
  [
    'a reply about somebody else',
    { source: 'profile', userId: 'u1' } as const,
    { blocked: true, userId: 'u2' },
    'block_not_confirmed',
  ],
])('fails for %s', async (_what, changes, data, message) => {
  // The first case fails before any request is sent, the other two because of the reply.
  await expect(block(changes, data)).rejects.toThrow(message)
})
