import { afterEach, expect, it } from 'vitest'
import type { ShareCardContent } from '../share-card-content'
import { shareConnections } from '../share-connections'
import { buildShareLink } from '../share-link'
import { findWechatThumbnail, type ThumbnailSearch } from './find-thumbnail'

/**
 * The kind makes the search ask for the promo poster as its last source.
 */
const content = { available: true, kind: 'promo_video', coverUrl: 'content.jpg' } as ShareCardContent

/** Which pictures were tried, when only `usable` can be made small enough. Somebody waits for as many as `patience`. */
async function find(usable: string, changes: Partial<ThumbnailSearch['props']> = {}, patience = Infinity) {
  const tried: string[] = []
  const props: ThumbnailSearch['props'] = {
    visible: true,
    backRequest: 0,
    title: '雨夜',
    shareUrl: '',
    posterSource: 'poster.jpg',
    shareCover: { coverUrl: 'cover.jpg' },
    alternateCovers: [{ coverUrl: 'cover.jpg' }, { coverUrl: ' other.jpg ' }],
    loadShareCovers: async () => [{ coverUrl: 'loaded.jpg' }],
    ...changes,
  }
  const target = buildShareLink('https://share.tavlo.example/pages/h5/share-page?id=r1')
  const search = {
    props,
    target,
    kindLabel: '作品' as const,
    loadContent: async () => content,
    // Turns false once that many pictures were tried, as if the visitor had left.
    isCurrent: () => tried.length < patience,
  }
  const found = await findWechatThumbnail(search, async (picture) => {
    tried.push(picture)
    return picture === usable ? 'small.jpg' : undefined
  })
  return { found, tried }
}

afterEach(() => void delete shareConnections.fetchPromoPoster)

it('tries each picture once, the best first, until one can be made small', async () => {
  shareConnections.fetchPromoPoster = async () => 'promo.jpg'
  // cover.jpg is offered twice and " other.jpg " has spaces, yet each appears once and trimmed.
  const all = ['poster.jpg', 'cover.jpg', 'other.jpg', 'loaded.jpg', 'content.jpg', 'promo.jpg']
  expect(await find('promo.jpg')).toEqual({ found: 'small.jpg', tried: all })
  expect(await find('other.jpg')).toEqual({ found: 'small.jpg', tried: all.slice(0, 3) })
})

it('shows no other picture in place of one that the page makes itself', async () => {
  // The poster fails, and neither the covers nor the content are tried after it. toEqual passes
  // over the undefined "found".
  expect(await find('cover.jpg', { posterAction: async () => undefined })).toEqual({ tried: ['poster.jpg'] })
})

it('asks for no more covers once nobody waits for them', async () => {
  let requests = 0
  const loadShareCovers = async () => {
    requests += 1
    return []
  }
  // Poster, cover and other use up the patience of 3. The loop ends there, before the list gets to
  // loadShareCovers.
  await find('', { loadShareCovers }, 3)
  expect(requests).toBe(0)
})
