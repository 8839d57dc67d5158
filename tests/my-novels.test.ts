/*
 * Checks where a tap on a novel's card leads, and where the address of a story in the chat ends
 * up. The tests poll the route in the hash, because the app may change it some time after the tap
 * or the load.
 */
import { expect, it } from 'vitest'
import { openApp } from './support/app'

const path = '/pages/me/my-novels'
/**
 * Keeps the query, so an address that ends in #/pages/a?id=1 gives /pages/a?id=1.
 */
const routeOf = (url: string): string => new URL(url).hash.slice(1)

it.each([
  ['大哥的半张车票', '编辑发布', '/pages/create/story-info-editor?assetId=novel-sample-adopted'],
  ['老周的煤油灯', '编辑发布', '/pages/create/my-stories?assetId=novel-sample-new'],
  ['父亲的算盘', '编辑发布', '/pages/create/novel-editor?novelId=novel-sample-early'],
  ['妻子的缝纫机', '查看详情', '/pages/consume/novel-detail?releaseId=told-sewing-machine'],
])('leads from %s by %s to where that is done', async (title, action, route) => {
  const { page } = await openApp({ as: 'heqingshan', path })
  const card = page.locator('article', { has: page.getByRole('heading', { name: title }) })
  await card.getByRole('button', { name: action }).tap()
  await expect.poll(() => routeOf(page.url())).toBe(route)
})

it('follows a story that is being written in the chat', async () => {
  const start = '/pages/create/novel-generating'
  const { page } = await openApp({ as: 'linwan', path: `${start}?storyId=s1` })
  // With a storyId the address ends at the chat's entry; without one, below, it ends at the list
  // of stories.
  await expect.poll(() => routeOf(page.url())).toBe('/pages/create/create-entry')
  const { page: other } = await openApp({ as: 'linwan', path: start })
  await expect.poll(() => routeOf(other.url())).toBe('/pages/create/my-stories')
})
