/*
 * Checks what the me tab loads against the service itself, called in the same process without a
 * network. `send` takes the place of `fetch` and passes each request to `answer`. Each test puts
 * it in place, signs in as a sample person and loads lists through the source it gets back. The
 * session and the account are shared by the tests, so they are cleared after each one.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getConsumerSession } from '@/api/consumer-auth'
import { getAccountState } from '@/features/account/account-state'
import { createMineResourceSource } from '@/features/create/works/mine/mine-resource-source'
import { MINE_RESOURCE_KINDS } from '@/features/create/works/mine/mine-resource-kinds'
import { describeDramaCard } from '@/features/me/home/cards/drama-card'
import { describePremiere } from '@/features/me/home/cards/premiere-card'
import { describeWorkVersionStatus } from '@/lib/work-status'
import { answer } from '../../index'
import { findSamplePerson } from '../../people'

async function send(address: string, { method, headers, body }: RequestInit = {}): Promise<Response> {
  // The world's name is spread last, so a caller can't change it, and sign-in and later loads meet
  // in the same world. Headers must be a plain object, since spreading a `Headers` instance loses
  // its entries.
  const all = { ...(headers as Record<string, string>), 'x-service-world': 'mine-resources' }
  return answer(new Request(new URL(address, 'http://localhost'), { method, headers: all, body }), { isLocal: true })
}

async function signIn(name: string) {
  // Calls `send` directly, so signing in doesn't depend on the stubbed `fetch`. The refresh token
  // is then exchanged for the access token that the session needs.
  const { data } = (await (await send(`/dev/sign-in?as=${name}`)).json()) as { data: { refreshToken: string } }
  const reply = await send('/api/v1/auth/refresh', {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ refreshToken: data.refreshToken, clientChannel: 'native' }),
  })
  const session = (await reply.json()) as { data: { accessToken: string } }
  getConsumerSession().setSession({ accessToken: session.data.accessToken })
  const userId = findSamplePerson(name)?.userId ?? ''
  getAccountState().login(userId)
  // Nobody keeps the controller, so this signal never aborts a load.
  return { source: createMineResourceSource(userId), signal: new AbortController().signal }
}

afterEach(() => {
  getConsumerSession().clearSession({ notify: false })
  getAccountState().logout()
})

it('fills the me tab, whose own copies can be shown again and whose works stand as they are listed', async () => {
  vi.stubGlobal('fetch', send)
  const { source, signal } = await signIn('heqingshan')
  for (const kind of MINE_RESOURCE_KINDS) {
    const data = await source.load(kind, signal)
    // The trip through JSON gives what a stored copy would be: undefined fields are gone. The kind
    // stands in the comparison so that a failure names it.
    expect([kind, source.validate(kind, JSON.parse(JSON.stringify(data)))]).toEqual([kind, true])
  }
  const { items } = await source.load('novels', signal)
  const [dramas, promos] = [await source.load('dramas', signal), await source.load('promos', signal)]
  const idsOf = (works: readonly { assetId: string }[]) => works.map(({ assetId }) => assetId)
  // Novels come in pages, while dramas and promos are plain lists, so only the novels need this
  // wrapping.
  const stories = { items, nextCursor: null, cursors: [] }
  expect(await source.checkStatuses('novels', idsOf(items), stories, signal)).toBe(false)
  expect(await source.checkStatuses('dramas', idsOf(dramas), dramas, signal)).toBe(false)
  expect(await source.checkStatuses('promos', idsOf(promos), promos, signal)).toBe(false)
})

it('has somebody whose works show whatever their cards can say', async () => {
  vi.stubGlobal('fetch', send)
  const { source, signal } = await signIn('sangyu')
  const stories = await source.load('novels', signal)
  const rest = await source.load('novels', signal, stories.nextCursor ?? '')
  const [dramas, premieres] = [await source.load('dramas', signal), await source.load('premieres', signal)]
  // Even after the second page there is more to load.
  expect(rest.nextCursor).not.toBeNull()

  const badges = stories.items.map(({ reviewState, publishedReleaseId, itemCount }) => {
    const version = { reviewState, published: publishedReleaseId !== null, chapterCount: itemCount, confirmed: true }
    const { badge, subtitle } = describeWorkVersionStatus(version)
    // A work without chapters is told by its subtitle; the others count by their badge.
    return subtitle === '暂无章节' ? subtitle : badge
  })
  // Sets leave out order and repeats, but a badge that is missing fails as surely as one that is
  // unexpected.
  expect(new Set(badges)).toEqual(new Set(['已发布', '未发布', '审核中', '审核失败', '', '暂无章节']))
  const scopes = dramas.map(describeDramaCard).map(({ scope, action }) => `${scope} ${action?.label ?? ''}`)
  // The entry that ends in a space is a card without an action, whose label falls back to nothing.
  expect(new Set(scopes)).toEqual(
    new Set([
      '公开发布 我要上热门',
      '好友可见 我要上热门',
      '隐私发布 我要上热门',
      '待发布 正式发布',
      '待发布 查看信息',
      '审核中 正式发布',
      '审核未通过 提交审核',
      '未发布 提交审核',
      '已下架 ',
    ]),
  )
  const states = premieres.map(describePremiere).map(({ state }) => state)
  expect(new Set(states)).toEqual(new Set(['助力中', '预约成功', '未成功', '已取消', '已结束']))
})

it('has somebody who has made nothing yet', async () => {
  vi.stubGlobal('fetch', send)
  const { source, signal } = await signIn('chujian')
  const { items } = await source.load('novels', signal)
  const lists = [await source.load('promos', signal), await source.load('dramas', signal)]
  // One comparison covers all four lists, so a failure shows which of them isn't empty.
  expect([items, ...lists, await source.load('premieres', signal)]).toEqual([[], [], [], []])
})
