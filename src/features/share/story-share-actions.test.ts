/*
 * Checks the queue that counts shares, using a real account state and request client over a test
 * service. The tests queue actions, wait for the run with recordStoryShare and compare the ids
 * that were sent. Changing the server's status or its onCall between or during calls plays through
 * success, overload, refusal and sign-out.
 */
import { expect, it } from 'vitest'
import { createRequestClient } from '@/api/request-client'
import { createSessionHolder } from '@/api/session-holder'
import { createTestService, refusalReply } from '@/api/test-service'
import { createAccountState } from '@/features/account/account-state'
import { createStoryShares, type StoryShareAction } from './story-share-actions'

const share = (actionId: string): StoryShareAction => ({ actionId, channel: 'copy_link' })

function setUp() {
  const account = createAccountState()
  account.login('ana')
  // Read anew at each call, so a test can change the answer while the queue lives on. onCall runs
  // before the answer is made.
  const server = { status: 200, onCall: () => {} }
  const { fetcher, sent } = createTestService(() => {
    server.onCall()
    return server.status === 200 ? { body: { data: {} } } : refusalReply(server.status, 'busy')
  })
  const session = createSessionHolder('consumer')
  const client = createRequestClient({ channel: 'web', apiBaseUrl: 'https://api.tavlo.example', session, fetcher })
  const shares = createStoryShares({ account, loadClient: async () => client })
  const sentIds = () => sent.map(({ body }) => (JSON.parse(String(body)) as StoryShareAction).actionId)
  return { account, server, shares, sent, sentIds }
}

it('counts a share once, and tells the page of that release', async () => {
  const { shares, sent, sentIds } = setUp()
  const told: string[] = []
  // This listener throws and the next one rejects; the third must be told all the same.
  shares.onStoryShareRecorded(() => {
    throw new Error('a broken page')
  })
  shares.onStoryShareRecorded(() => Promise.reject(new Error('a page that is offline')))
  shares.onStoryShareRecorded((releaseId) => told.push(releaseId))
  // Queueing starts a run at once. The second "a" is ignored while the first is pending, and "b"
  // is picked up by the run already under way.
  shares.queueStoryShareAction('r/1', 'secret+', share('a'))
  shares.queueStoryShareAction('r/1', 'secret+', share('a'))
  shares.queueStoryShareAction('r/1', '', share('b'))
  expect(await shares.recordStoryShare('r/1')).toBe(true)
  expect(sentIds()).toEqual(['a', 'b'])
  // The slash in the id and the plus in the token must be encoded, or the server would read
  // another path or a blank.
  expect(sent[0]?.path).toBe('/api/v1/releases/r%2F1/story-share-actions?t=secret%2B')
  expect(told).toEqual(['r/1'])
  expect(await shares.recordStoryShare('r/1')).toBe(false)
})

it('sends again what the server could not take, and drops what it refuses', async () => {
  const { shares, server, sentIds } = setUp()
  server.status = 503
  shares.queueStoryShareAction('r1', '', share('a'))
  // This joins the run that queueing started, so "a" has been sent once so far and stays pending
  // after the 503.
  expect(await shares.recordStoryShare('r1')).toBe(false)
  server.status = 403
  // The 403 is a refusal, so "a" is sent a second time and then dropped; the 200 below finds
  // nothing to send.
  expect(await shares.recordStoryShare('r1')).toBe(false)
  server.status = 200
  expect(await shares.recordStoryShare('r1')).toBe(false)
  expect(sentIds()).toEqual(['a', 'a'])
})

it('sends nothing for somebody who has signed out meanwhile', async () => {
  const { shares, server, account, sentIds } = setUp()
  // The sign-out happens while "a" is at the server, so the run ends before "b".
  server.onCall = account.logout
  shares.queueStoryShareAction('r1', '', share('a'))
  shares.queueStoryShareAction('r1', '', share('b'))
  expect(await shares.recordStoryShare('r1')).toBe(false)
  await expect.poll(sentIds).toEqual(['a'])
  // Signing in again, even as the same user, starts with an empty queue: "b" is gone.
  account.login('ana')
  expect(await shares.recordStoryShare('r1')).toBe(false)
  expect(sentIds()).toEqual(['a'])
})
