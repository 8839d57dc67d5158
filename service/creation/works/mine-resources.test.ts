import { afterEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { createMineResourceSource } from '@/features/create/works/mine/mine-resource-source'
import { MINE_RESOURCE_KINDS } from '@/features/create/works/mine/mine-resource-types'
import { canShowStored } from '@/features/create/works/mine/stored-mine-resource'
import { answer } from '../../index'
import { findSamplePerson } from '../../people'

const userId = findSamplePerson('heqingshan')?.userId ?? ''

async function send(address: string, { method, headers, body }: RequestInit = {}): Promise<Response> {
  const all = { ...(headers as Record<string, string>), 'x-service-world': 'mine-resources' }
  return answer(new Request(new URL(address, 'http://localhost'), { method, headers: all, body }), { isLocal: true })
}

async function signIn(): Promise<void> {
  const { data } = (await (await send('/dev/sign-in?as=heqingshan')).json()) as { data: { refreshToken: string } }
  const reply = await send('/api/v1/auth/refresh', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ refreshToken: data.refreshToken, clientChannel: 'native' }),
  })
  const session = (await reply.json()) as { data: { accessToken: string } }
  getConsumerSession().setSession({ accessToken: session.data.accessToken })
  getAccountState().login(userId)
}

afterEach(() => {
  getConsumerSession().clearSession({ notify: false })
  getAccountState().logout()
})

it('fills the me tab, whose own copies can be shown again and whose works stand as they are listed', async () => {
  vi.stubGlobal('fetch', send)
  await signIn()
  const source = createMineResourceSource(userId)
  const { signal } = new AbortController()
  for (const kind of MINE_RESOURCE_KINDS) {
    const data = await source.load(kind, signal)
    expect([kind, canShowStored(kind, JSON.parse(JSON.stringify(data)), userId)]).toEqual([kind, true])
  }
  const { items } = await source.load('novels', signal)
  const [dramas, promos] = [await source.load('dramas', signal), await source.load('promos', signal)]
  const idsOf = (works: readonly { assetId: string }[]) => works.map(({ assetId }) => assetId)
  const stories = { items, nextCursor: null, cursors: [] }
  expect(await source.checkStatuses('novels', idsOf(items), stories, signal)).toBe(false)
  expect(await source.checkStatuses('dramas', idsOf(dramas), dramas, signal)).toBe(false)
  expect(await source.checkStatuses('promos', idsOf(promos), promos, signal)).toBe(false)
})
