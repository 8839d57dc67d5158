/*
 * Runs whole addresses through buildShareLink and resolveShareContent and checks the finished
 * card. The answers of other features are put into shareConnections as plain functions, so a test
 * decides what a release looks like or how its loading ends. The cases cover a novel, a promo
 * video, releases that must not be shown, and the download link, which needs no connection.
 */
import { afterEach, expect, it } from 'vitest'
import { resolveShareContent } from './share-card-content'
import { shareConnections, type SharedReleaseCard } from './share-connections'
import { buildShareLink } from './share-link'

const card: SharedReleaseCard = {
  releaseId: 'r1',
  contentKind: 'novel',
  availability: 'available',
  lifecycle: 'published',
  title: '雨夜',
  subtitle: '末班车',
  ownerUserId: 'ana',
  ownerDisplayName: '林晚',
  isOwn: false,
  likeCount: 1234,
  favoriteCount: 5,
}

function resolve(address: string) {
  const link = buildShareLink(`https://share.tavlo.example${address}`)
  if (!link) throw new Error('no link')
  return resolveShareContent(link)
}

// shareConnections is one object for the whole module, so a function left in it would still answer
// in the next test.
afterEach(() => {
  delete shareConnections.fetchRelease
  delete shareConnections.fetchProfile
})

it('shows a release as what it is', async () => {
  shareConnections.fetchRelease = async () => card
  expect(await resolve('/pages/h5/share-page?id=r1')).toMatchObject({
    kindLabel: '故事',
    description: '末班车',
    route: '/pages/consume/novel-detail?releaseId=r1',
    posterStats: [{ value: '真实故事' }, { value: '林晚' }, { value: 'TavloAPP' }],
  })
  // Only the content kind differs, yet the stats change from words to counts: 1234 likes become
  // 1.2k.
  shareConnections.fetchRelease = async () => ({ ...card, contentKind: 'promo_video' })
  expect(await resolve('/pages/h5/share-page?id=r1')).toMatchObject({
    kind: 'promo_video',
    description: '真实故事改编，邀请你一起观看宣发视频。',
    posterStats: [{ value: '1.2k' }, { value: '5' }, { value: '—' }],
  })
})

it.each([
  ['of another release', async () => ({ ...card, releaseId: 'r2' })],
  ['of a withdrawn release', async () => ({ ...card, lifecycle: 'withdrawn' })],
  ['that never arrives', () => Promise.reject(new Error('offline'))],
])('says that nothing can be shown for a card %s', async (_what, fetchRelease) => {
  // A wrong id, a wrong lifecycle and a rejection all end in the same fallback. Its kind is novel
  // because the link is one of a release.
  shareConnections.fetchRelease = fetchRelease
  expect(await resolve('/pages/h5/share-page?id=r1')).toMatchObject({
    title: '分享内容暂不可查看',
    available: false,
    route: '',
    kind: 'novel',
  })
})

it('shows the app itself without asking anybody', async () => {
  expect(await resolve('/pages/h5/app-download?from=invite')).toMatchObject({ kindLabel: 'App邀请', available: true })
})
