import { expect, it } from 'vitest'
import { sampleEntry } from '../../../../tests/support/home-feed'
import { createAuthorVideoBrowser, type AuthorVideoBrowserOptions } from './author-video-browser'

const cardOf = (releaseId: string, changes = {}) => ({ ...sampleEntry(releaseId).publicContentCard, ...changes })
const card = cardOf('rain')
type Profile = Awaited<ReturnType<AuthorVideoBrowserOptions['loadProfile']>>

function openBrowser(profile: Profile | Error, opened = card) {
  const asked: string[] = []
  const browser = createAuthorVideoBrowser({
    async loadProfile(userId) {
      asked.push(userId)
      if (profile instanceof Error) throw profile
      return profile
    },
    changed: () => undefined,
  })
  browser.open(opened)
  // A timer fires after the pending promise callbacks have run, so the loader's answer has been
  // applied by then.
  const settled = () => new Promise((resolve) => setTimeout(resolve))
  const ids = () => browser.getSnapshot().items.map(({ releaseId }) => releaseId)
  return { browser, asked, settled, ids }
}

const REFUSED = '其他视频暂不可访问。'
const RETRY = '其他视频暂时无法加载，请重试。'
/**
 * Of these seven, snow and sea remain: the opened drama, the novel, the delisted card and the one
 * owned by u2 are filtered out, and the second snow merges with the first.
 */
const others = [
  cardOf('snow'),
  card,
  cardOf('novel', { contentKind: 'novel' }),
  cardOf('gone', { lifecycle: 'delisted' }),
  cardOf('foreign', { ownerUserId: 'u2' }),
  cardOf('snow'),
  cardOf('sea'),
]

it.each<[string, Profile | Error, string[], string]>([
  ['the author’s works', { ok: true, data: { userId: 'u1', cards: others } }, ['rain', 'snow', 'sea'], ''],
  ['somebody else’s', { ok: true, data: { userId: 'u2', cards: others } }, ['rain'], RETRY],
  ['a refusal', { ok: false, status: 403 }, ['rain'], REFUSED],
  ['trouble', { ok: false, status: 503 }, ['rain'], RETRY],
  ['a fault', new Error('broken'), ['rain'], RETRY],
])('shows after %s what can be watched', async (_name, profile, ids, message) => {
  const opened = openBrowser(profile)
  // Opening shows the drama and starts the request in the same call, so both are visible before
  // anything is awaited.
  expect([opened.ids(), opened.browser.getSnapshot().loading]).toEqual([['rain'], true])
  await opened.settled()
  expect([opened.ids(), opened.browser.getSnapshot()]).toMatchObject([ids, { message, loading: false }])
})

it('asks for nobody who wants to stay unknown, and opens from no drama that can’t be watched', () => {
  const hidden = openBrowser({ ok: false }, cardOf('rain', { ownerUserId: 'anon:owner' }))
  expect([hidden.ids(), hidden.asked]).toEqual([['rain'], []])
  const gone = openBrowser({ ok: false }, cardOf('rain', { availability: 'private' }))
  expect(gone.browser.getSnapshot().visible).toBe(false)
})
