/*
 * Tests which messages count as a shared link, and what the card made of such a link does.
 * `readSharedLink` is tried on bare texts first; the later tests mount the card with its result
 * and answer its requests through `shareConnections` or a stubbed path. They use an opened account
 * app, whose `opened` list records where a tap leads.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { shareConnections, type SharedReleaseCard } from '@/features/share/share-connections'
import { publicShareOrigin } from '@/lib/share-url'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import SharedLinkCard from './SharedLinkCard.vue'
import { readSharedLink } from './shared-link'

const link = (path: string) => `${publicShareOrigin}${path}`
const work = link('/pages/h5/share-page?id=rain')
const evening = link('/pages/h5/premiere-live-share?premiereId=premiere-1')

// An empty caption means a link alone, and undefined means no card at all. The limit lies between
// 30 and 31 characters, and a caption must stand on the line right above the link, without a space
// at its end. Some appended parameters are accepted, but not just any.
it.each([
  [`  ${work}\n`, ''],
  [`雨停之前\n${work}`, '雨停之前'],
  [`${'雨'.repeat(30)}\n${work}`, '雨'.repeat(30)],
  [`${work}&from=singlemessage&isappinstalled=0&utm_id=a|b#wechat_redirect`, ''],
  [`${work}&gclid=1`, undefined],
  [`${work}&utm_id=1 你看`, undefined],
  [`${work}#你看`, undefined],
  [`${'雨'.repeat(31)}\n${work}`, undefined],
  [`雨停之前 \n${work}`, undefined],
  [`看这个\n\n${work}`, undefined],
  [`${work} 你看`, undefined],
  ['https://elsewhere.example/pages/h5/share-page?id=rain', undefined],
])('takes a link with a short caption for a card, and anything else for text: %j', (text, caption) => {
  expect(readSharedLink(text)?.caption).toBe(caption)
})

const rain: SharedReleaseCard = {
  releaseId: 'rain',
  contentKind: 'drama',
  availability: 'available',
  lifecycle: 'published',
  title: '雨停之前',
  subtitle: '末班车上的一把伞',
  ownerUserId: 'linwan',
  ownerDisplayName: '林晚',
  isOwn: false,
  likeCount: 1,
  favoriteCount: 1,
  coverUrl: 'https://media.example/rain.jpg',
}
let app: AccountApp
beforeEach(() => {
  app = openAccountApp()
  signInAs('chenmo')
  getAccountState().login('chenmo')
})
afterEach(() => {
  // The object is shared by the tests, so a reader left behind would answer in the next one.
  delete shareConnections.fetchRelease
  app.close()
})

function show(text: string) {
  const share = readSharedLink(text)
  if (!share) throw new Error('no link')
  return mount(SharedLinkCard, { props: { share, mine: false } })
}

it('shows a work as it is now, says its name once, and opens it', async () => {
  shareConnections.fetchRelease = async () => rain
  const card = show(`雨停之前\n${work}`)
  // Nothing can be opened before the first answer is there.
  expect(card.get('button').attributes('disabled')).toBeDefined()
  await flushPromises()
  // The caption equals the title, and the pattern leaves room for it just once.
  expect(card.text()).toMatch(/^视频\s*雨停之前\s*末班车上的一把伞$/)
  expect(card.get('button').attributes('aria-label')).toBe('查看雨停之前')
  await card.get('button').trigger('click')
  // Looked at before the promises settle, while the tap is still being worked on.
  expect(card.text()).toContain('正在打开')
  await flushPromises()
  expect(card.text()).not.toContain('正在打开')
  expect(app.opened).toEqual(['navigate /pages/consume/drama-detail?releaseId=rain'])
})

it('opens nothing that was withdrawn since it was shown, and tries again with each tap', async () => {
  let lifecycle = 'published'
  // Reads the variable at each call, so a change made after the card was drawn is seen by the next
  // request.
  shareConnections.fetchRelease = async () => ({ ...rain, lifecycle })
  const card = show(work)
  await flushPromises()
  lifecycle = 'withdrawn'
  await card.get('button').trigger('click')
  await flushPromises()
  // The tap asks again rather than relying on what the card shows; otherwise the withdrawn work
  // would open.
  expect([card.text(), app.opened]).toEqual([expect.stringContaining('分享内容暂不可查看'), []])
  lifecycle = 'published'
  await card.get('button').trigger('click')
  await flushPromises()
  expect(app.opened).toHaveLength(1)
})

it('forgets what it showed to somebody else, also what was still being read', async () => {
  // A stand-by function until the request is made; from then on, calling `answer` ends that
  // request.
  let answer = (_card: SharedReleaseCard): void => undefined
  shareConnections.fetchRelease = () => new Promise((resolve) => (answer = resolve))
  const card = show(work)
  // The person changes while the request is open, so the answer that follows belongs to the one
  // before and must not be shown.
  getAccountState().login('linwan')
  answer(rain)
  await flushPromises()
  expect(card.text()).toContain('点击重试查看，访问权限以当前内容为准')
  expect(card.get('button').attributes('aria-label')).toBe('重新查看分享内容')
})

it('leads from the link of an evening into its room', async () => {
  // The app from `beforeEach` has no reply for this path, so it is closed and another is opened
  // with one.
  app.close()
  const status = { premiereId: 'premiere-1', title: '雨夜归人', state: 'waiting', streamKey: null, nextChangeAt: null }
  const data = { ...status, serverNow: '2026-12-24T12:00:00Z' }
  app = openAccountApp({ '/api/v1/premieres/premiere-1/live-share': () => ({ data }) })
  const card = show(evening)
  await flushPromises()
  await card.get('button').trigger('click')
  await flushPromises()
  expect(app.opened).toEqual(['navigate /pages/launch/conference-room?premiereId=premiere-1&role=viewer'])
})
