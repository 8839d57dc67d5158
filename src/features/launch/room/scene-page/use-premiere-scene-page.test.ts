/*
 * Tests where a scene page sends its visitor: to the room with a premiere, nowhere without one,
 * and from sample to sample in a preview. open sets the page up from its row in SCENE_PAGES and
 * records the addresses given to replacePage.
 */
import { effectScope } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import type { PageScene } from './scene-pages'
import { SCENE_PAGES } from './scene-pages'
import { usePremiereScenePage } from './use-premiere-scene-page'

const scope = effectScope()
const closers: (() => void)[] = []
// The scope is shared and goes on between tests, so each page is disposed of by itself.
afterEach(() => closers.splice(0).forEach((close) => close()))

function open(currentScene: PageScene) {
  const replacePage = vi.fn<(url: string) => void>()
  const { role: requestedRole, surfaceIdPrefix } = SCENE_PAGES[currentScene]
  const page = scope.run(() => usePremiereScenePage({ currentScene, requestedRole, surfaceIdPrefix, replacePage }))
  if (!page) throw new Error('the page was not set up')
  closers.push(page.dispose)
  return { page, opened: () => replacePage.mock.calls.flat() }
}

// A viewer's page hands on even 'admin', while a creator's page puts its own role in place of one
// it does not know.
it.each([
  ['theater', { premiereId: 'p1', ticketId: 't1' }, 'premiereId=p1&role=viewer&ticketId=t1'],
  ['live-viewer', { premiereId: 'p1', role: 'admin' }, 'premiereId=p1&role=admin'],
  ['creator-ready', { premiereId: 'p1', releaseId: 'r1', role: 'viewer' }, 'premiereId=p1&releaseId=r1&role=viewer'],
  ['live-creator', { premiereId: 'p1', role: 'admin' }, 'premiereId=p1&role=creator'],
] as const)('leads from the %s of a real premiere to its room, for good', async (scene, query, room) => {
  const { page, opened } = open(scene)
  await page.load(query)
  // Showing the page after it has left must not redirect again, so the list below holds one
  // address.
  await page.show()
  expect(opened()).toEqual([`/pages/launch/conference-room?${room}`])
  expect(page.live.state.value.premiereId).toBe('')
})

it('says what is missing without a premiere', async () => {
  const { page, opened } = open('theater')
  // The leading space makes the id unusable, and 'true' is not the '1' that turns samples on.
  await page.load({ premiereId: ' p1', visualSeed: 'true' })
  expect([opened(), page.live.state.value.message]).toEqual([[], '缺少场次标识，等待服务端首映礼会话'])
  expect(page.previewUrl('credits')).toBeNull()
})

it('leads from sample to sample, and asks no server', async () => {
  const { page, opened } = open('creator-ready')
  await page.load({ premiereId: 'p1', visualSeed: '1' })
  expect([opened(), page.live.connected.value]).toEqual([[], true])
  expect(page.previewUrl('credits')).toBe('/pages/launch/conference-credits?premiereId=p1&role=creator&visualSeed=1')
  expect(page.previewUrl('opening-ceremony')).toBeNull()
})
