/*
 * Tests how findOriginalStory gets from a promo video to the public release of the novel it was
 * made from. The fake server lists releases and has details for "new"; single tests change the
 * video or replace the list's reply.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { sampleEntry } from '../../../../../tests/support/home-feed'
import { openFeedApp, type FeedApp } from '../../../../../tests/support/home-page'
import { findOriginalStory } from './find-original-story'

const RELEASES = 'GET /api/v1/releases'
/**
 * Gives a published, public release of v1 unless the changes say otherwise.
 */
const release = (releaseId: string, changes: object = {}) => ({
  releaseId,
  versionId: 'v1',
  ownerUserId: 'lin',
  lifecycle: 'published',
  accessPolicy: 'public',
  ...changes,
})
const card = { ...sampleEntry('new').publicContentCard, contentKind: 'novel', accessPolicy: 'public' }
const detail = {
  releaseId: 'new',
  versionId: 'v1',
  publicContentCard: card,
  novelDetail: {
    chapterCount: 7,
    wordCount: 900,
    engagement: { wishCount: 0, viewer: null },
    adaptation: { state: 'wishable', dramaReleaseId: null },
  },
}

let app: FeedApp
beforeEach(() => {
  app = openFeedApp()
  app.server.latencyMs = 0
  app.signIn('lin')
  // The two March entries are the newest but must lose: one is private and the other belongs to
  // v2. Of the remaining two, "new" is a month later than "old".
  const items = [
    release('old', { publishedAt: '2026-01-01T00:00:00Z' }),
    release('new', { publishedAt: '2026-02-01T00:00:00Z' }),
    release('hidden', { publishedAt: '2026-03-01T00:00:00Z', accessPolicy: 'private' }),
    release('other', { publishedAt: '2026-03-01T00:00:00Z', versionId: 'v2' }),
  ]
  app.server.answers[RELEASES] = () => ({ data: { items } })
  app.server.answers['GET /api/v1/releases/new'] = () => ({ data: detail })
})
afterEach(() => app.close())

const video = { novelVersionId: 'v1', releaseId: null, ownerUserId: 'lin' }

// Null means the video has no novel, while undefined means that this is not known, so no story
// comes back. A 403 counts as unavailable, but a 500 or a list without items counts as an error.
it.each<[string, object, () => void, string | undefined]>([
  ['that there is none', { novelVersionId: null }, () => {}, 'unbound'],
  ['nothing where nobody knows', { novelVersionId: undefined }, () => {}, undefined],
  ['that no release is public', { novelVersionId: 'v3' }, () => {}, 'unavailable'],
  ['that it was refused', {}, () => answer({ status: 403, error: 'forbidden' }), 'unavailable'],
  ['that it can be tried again', {}, () => answer({ status: 500, error: 'boom' }), 'error'],
  ['that the list is broken', {}, () => answer({ data: {} }), 'error'],
])('finds %s', async (_name, changes, prepare, state) => {
  prepare()
  const story = await findOriginalStory({ ...video, ...changes })
  expect(story?.state).toBe(state)
})

/**
 * Defined below the table that uses it, which works because the rows call it only when their tests
 * run.
 */
const answer = (reply: object): void => void (app.server.answers[RELEASES] = () => reply)

it('finds the latest public release of the story', async () => {
  expect(await findOriginalStory(video)).toMatchObject({ state: 'ready', card: { releaseId: 'new' }, chapterCount: 7 })
})
