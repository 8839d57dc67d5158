/*
 * Checks the pages that list roles and show single records, against a server whose answers each
 * case sets by path. Most cases open a page, wait for its first read, change the answer and show
 * the page again. They pin down what survives a failed read, what a change of user clears, and
 * where rows lead. The record builders are tried both directly and through the page that uses
 * them.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { getAccountState } from '@/features/account/account-state'
import { openAccountApp, signInAs, type AccountApp } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { pendingRecordOf, rejectedRecordOf, reuploadRecordOf } from './record-contexts'
import { useCastRecordPage, useOwnCastRecords } from './use-cast-record-page'
import { useRoleVersionsPage } from './use-role-versions-page'

const MINE = '/api/v1/cast-invitations/mine'
const FILM = '/api/v1/promo-videos/film/cast-invitations'
const accepted = { assetId: 'film', roleId: '外婆', state: 'accepted', authorizationVersion: 1 }
const sent = { ...accepted, invitationId: 'i1', mediaId: 'm1', materialRevision: 1, creatorReviewState: 'pending' }

type Answers = Parameters<typeof openAccountApp>[0]
/**
 * Shared with the app by reference: a case may replace an answer while a page is open, and the
 * next request gets the new one.
 */
const answers: NonNullable<Answers> = {}
let app: AccountApp

function enter(userId: string): void {
  signInAs(userId)
  getAccountState().login(userId)
}
const list = (...items: object[]) => ({ data: { items } })

beforeEach(() => {
  app = openAccountApp(answers)
  enter('u1')
})
afterEach(() => {
  closePageSetups()
  app.close()
  // The object outlives each case, so its answers are removed here; otherwise one case would
  // answer the requests of the next.
  for (const path of Object.keys(answers)) Reflect.deleteProperty(answers, path)
})

it('forgets the roles of somebody else at once, also those that are still on their way', async () => {
  answers[MINE] = () => list(sent)
  const { result, show } = openPageSetup(() => useOwnCastRecords())
  await vi.waitFor(() => expect(result.phase.value).toBe('ready'))
  let arrive = (): void => undefined
  // The executor runs at once, so "arrive" is the real resolver before the next request can wait
  // for it.
  const held = new Promise<void>((resolve) => (arrive = resolve))
  answers[MINE] = () => held.then(() => list(sent))
  show()
  // Signs in somebody else while the second read is still held back. The list must be empty right
  // away, before any answer comes.
  enter('u2')
  expect([result.items.value, result.phase.value]).toEqual([[], 'loading'])
  arrive()
  await vi.waitFor(() => expect(app.sent.filter(({ path }) => path === MINE)).toHaveLength(2))
  // Lets the callbacks of the released answer run first; without this wait the check could pass
  // before a late answer had its chance to fill the list.
  await new Promise((done) => setTimeout(done))
  expect(result.items.value).toEqual([])
})

it('keeps the roles that it has when they can’t be read again', async () => {
  // The first read fails with nothing to show, so the phase is "error"; the later failure meets a
  // list that is already there.
  answers[MINE] = () => ({ status: 503, error: 'busy' })
  const { result, show } = openPageSetup(() => useOwnCastRecords())
  await vi.waitFor(() => expect(result.phase.value).toBe('error'))
  answers[MINE] = () => list(sent)
  show()
  await vi.waitFor(() => expect(result.phase.value).toBe('ready'))
  answers[MINE] = () => ({ status: 503, error: 'busy' })
  show()
  // The three requests are the failed one, the successful one and the one that fails again.
  await vi.waitFor(() => expect(app.sent.filter(({ path }) => path === MINE)).toHaveLength(3))
  await new Promise((done) => setTimeout(done))
  expect([result.phase.value, result.items.value.length]).toEqual(['ready', 1])
})

it('says at the next visit that a record has moved on', async () => {
  answers[MINE] = () => list(sent)
  // The spaces around the id check that the page trims it before it looks for the record.
  const { result, show } = openPageSetup(() => useCastRecordPage(pendingRecordOf), { invitationId: ' i1 ' })
  await vi.waitFor(() => expect(result.phase.value).toBe('ready'))
  expect(result.context.value).toMatchObject({
    roleName: '外婆',
    materialStatus: '已提交',
    authorizationStatus: '已确认',
  })
  // The record is still in the list, but pendingRecordOf now gives null for it, which the page
  // tells as an error.
  answers[MINE] = () => list({ ...sent, creatorReviewState: 'reupload_requested' })
  show()
  await vi.waitFor(() => expect(result.phase.value).toBe('error'))
  expect(result.statusMessage.value).toBe('该参演记录已更新或无法访问，请返回列表查看。')
  result.retry()
  // The list itself stays "ready" during the retry; the page shows "loading" because a read is
  // running and there is no context.
  expect(result.phase.value).toBe('loading')
  await vi.waitFor(() => expect(result.phase.value).toBe('error'))
})

it('asks nothing for a page without a record', () => {
  const { result } = openPageSetup(() => useCastRecordPage(reuploadRecordOf))
  expect([result.phase.value, result.statusMessage.value]).toEqual(['error', '缺少参演记录，请返回列表重新打开。'])
  // Without an id the page never starts a read, although the user is signed in.
  expect(app.sent).toEqual([])
})

/**
 * Typed as constant and completed with nulls, so that each case below only names the fields in
 * which it differs.
 */
const summary = { ...sent, expiresAt: null, reviewReason: null, reviewedAt: null, coverUrl: null } as const
// The first case is closed by the invitee and carries no reason, so the substitute appears; the
// second is closed by the author, whose own words are shown.
it.each([
  [
    { state: 'rejected', respondedAt: '2026-03-05T01:07:00Z' },
    { status: '已婉拒', reason: '暂未提供处理原因。' },
  ],
  [
    { creatorReviewState: 'declined', reviewReason: '不像' },
    { status: '未通过审核', reason: '不像' },
  ],
] as const)('tells why a role with %j is closed', (changes, expected) => {
  const record = { ...summary, workReferenceLabel: null, ...changes } as Parameters<typeof rejectedRecordOf>[0]
  expect(rejectedRecordOf(record)).toMatchObject(expected)
})

async function openRoles(options: Record<string, string>) {
  const page = openPageSetup(useRoleVersionsPage, options)
  await vi.waitFor(() => expect(page.result.isLoading.value).toBe(false))
  return page
}

it('shows authors whom they have invited, and what waits for them when they come back', async () => {
  // The user's own invitation is for another work. The page must show the one sent for "film",
  // with the role's name as its title.
  answers[MINE] = () => list({ ...sent, assetId: 'other' })
  answers[FILM] = () => list({ ...accepted, invitationId: 'i2' })
  const { result, show } = await openRoles({ assetId: 'film' })
  // Accepted but without material, so there is nothing to review and the row leads nowhere.
  expect(result.context.value.roles).toMatchObject([{ title: '外婆', actionTarget: null }])
  answers[FILM] = () => list({ ...sent, invitationId: 'i2' })
  show()
  await vi.waitFor(() => expect(result.context.value.roles[0]?.actionLabel).toBe('点击查看审核'))
  result.follow(result.context.value.roles[0]?.actionTarget ?? '')
  // Follows the target all the way: the row's string is split again and both ids reach the query.
  await vi.waitFor(() => expect(app.opened).toEqual(['navigate /pages/cast/cast-review?invitationId=i2&assetId=film']))
})

it('tells authors who waits for them', async () => {
  // Each entry changes the submitted invitation and names the label that its author must see. The
  // second shows that a pending review without material reads as a plain acceptance.
  const states: [object, string][] = [
    [{}, '待审核'],
    [{ mediaId: null, materialRevision: 0 }, '已接受邀请'],
    [{ creatorReviewState: 'reupload_requested' }, '待重传'],
    [{ creatorReviewState: 'declined' }, '未通过'],
    [{ creatorReviewState: 'accepted' }, '作者已通过'],
    [{ state: 'pending', mediaId: null }, '待处理'],
  ]
  answers[MINE] = () => list()
  // Gives each invitation its own id by its place in the list, so "i0" to "i5".
  answers[FILM] = () => list(...states.map(([more], place) => ({ ...sent, invitationId: `i${place}`, ...more })))
  const { result } = await openRoles({ assetId: 'film' })
  expect(result.context.value.roles.map((role) => role.statusLabel)).toEqual(states.map(([, label]) => label))
})

it('keeps what authors have seen of their friends when it can’t be read again', async () => {
  answers[MINE] = () => list()
  answers[FILM] = () => list({ ...sent, invitationId: 'i2' })
  const { result, show } = await openRoles({ assetId: 'film' })
  answers[FILM] = () => ({ status: 503, error: 'busy' })
  show()
  await vi.waitFor(() => expect(app.sent.filter(({ path }) => path === FILM)).toHaveLength(2))
  await new Promise((done) => setTimeout(done))
  // The earlier row stays and the failed read reports no error, since there is still something to
  // show.
  expect([result.context.value.roles.length, result.error.value]).toEqual([1, ''])
})

// A refusal or an unknown video leaves an empty list without an error; only the failure that may
// pass is reported.
it.each([
  ['somebody else’s video', { status: 403, error: 'permission_denied' }, ''],
  ['no video', { status: 404, error: 'asset_not_found' }, ''],
  ['a video that can’t be read', { status: 503, error: 'busy' }, 'busy'],
])('tells no roles from a failure (%s)', async (_what, answer, error) => {
  answers[MINE] = () => list()
  answers[FILM] = () => answer
  const { result } = await openRoles({ assetId: 'film' })
  expect([result.context.value.roles, result.error.value]).toEqual([[], error])
})

it('leads invitees from their roles to the message with the invitation, and to what they have accepted', async () => {
  // One accepted and one pending invitation, hence the counts 1, 1 and 2 below.
  answers[MINE] = () => list(sent, { ...sent, invitationId: 'i2', state: 'pending', mediaId: null })
  const { result } = await openRoles({})
  const { caption, stats, roles } = result.context.value
  expect([caption, ...stats.map(({ value }) => value)]).toEqual(['服务端共返回 2 条参演邀请', '1', '1', '2'])
  // The accepted role opens its detail with both ids. The pending one only switches to the
  // messages tab, which gets no query.
  for (const { actionTarget } of roles) result.follow(actionTarget ?? '')
  await vi.waitFor(() =>
    expect(app.opened).toEqual([
      'navigate /pages/cast/cast-confirmed-detail?invitationId=i1&assetId=film',
      'switchTab /pages/social/messages',
    ]),
  )
})

// Each builder must find a sample that it accepts; the shared role name shows that it did.
it.each([pendingRecordOf, reuploadRecordOf, rejectedRecordOf])(
  'shows a sample without asking the server',
  (contextOf) => {
    const options = { visualSeed: '1' }
    const { result } = openPageSetup(() => useCastRecordPage<{ roleName: string }>(contextOf), options)
    expect([result.phase.value, result.context.value?.roleName]).toEqual(['ready', '外婆'])
    expect(app.sent).toEqual([])
  },
)
