/*
 * Opens a scene page with a given query and checks where it leads: on to the room, nowhere with a
 * message, or to other samples. The navigator is mocked, so a redirect is recorded instead of
 * carried out.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { pageNavigator } from '@/platform/page-host/host'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { usePremiereScenePage } from './use-premiere-scene-page'

afterEach(closePageSetups)

function open(query: Record<string, string>) {
  const redirect = vi.spyOn(pageNavigator, 'run').mockResolvedValue({ ok: true })
  const page = { scene: 'creator-ready', requestedRole: 'creator', surfaceIdPrefix: 'ready' } as const
  const { live, previewUrl } = openPageSetup(() => usePremiereScenePage(page), query).result
  return { live, previewUrl, urls: redirect.mock.calls.map(([call]) => 'url' in call && call.url) }
}
const ROOM = '/pages/launch/conference-room'

// Without a role in the query the page's own `creator` is used, while a role that is given wins.
// An id with a blank before it isn't accepted, and samples stay on their page although the
// premiere is known.
it.each([
  [{ premiereId: 'p1', ticketId: 't1' }, [`${ROOM}?premiereId=p1&role=creator&ticketId=t1`]],
  [{ premiereId: 'p1', role: 'viewer', releaseId: 'r1' }, [`${ROOM}?premiereId=p1&releaseId=r1&role=viewer`]],
  [{ premiereId: ' p1' }, []],
  [{ premiereId: 'p1', visualSeed: '1' }, []],
])('%o leads to %o', (query, urls) => {
  expect(open(query).urls).toEqual(urls)
})

it('says that it lacks a premiere', () => {
  expect(open({}).live.state.value.message).toBe('缺少场次标识，等待服务端首映礼会话')
})

it('looks connected on samples, which lead on to those of other scenes', () => {
  const { live, previewUrl } = open({ premiereId: 'p1', visualSeed: '1' })
  expect([live.connected.value, live.displayPhase.value, live.displayRole.value]).toEqual([
    true,
    'interactive',
    'creator',
  ])
  expect(previewUrl('credits')).toBe('/pages/launch/conference-credits?premiereId=p1&role=creator&visualSeed=1')
  // The opening ceremony has no entry among the scene pages, so there is no address to lead to.
  expect(previewUrl('opening-ceremony')).toBeNull()
})
