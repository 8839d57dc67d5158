/*
 * Checks which raw records the decoder accepts and what the preparation helpers read from an
 * accepted one. The small builders below make valid pieces, which `creation` joins into a record,
 * so a test states only the facts it is about. Most expectations are the exact texts shown to the
 * user. The last test covers how failures of a request are turned into service errors.
 */
import { expect, it } from 'vitest'
import { decodePromoCreation } from './creation-record'
import { canAcceptPromoItem, canSendPromoFeedback, promoPreparationMessage } from './preparation'
import { promoPreparationStatus, promoRequirementRows } from './preparation'
import { toPromoServiceError } from './promo-service-error'
import { creation } from './test-creation'

/**
 * A SHA-256 digest in hex has 64 digits, so this one is well formed.
 */
const digest = 'a'.repeat(64)
/**
 * The byte count travels as a string of digits; a leading zero, as in '07', is refused below.
 */
const medium = (role: string) => ({ role, media_version_ref: `m-${role}`, sha256: digest, byte_count: '7' })
const item = (name: string, kind: string, media: object[] = [medium('main')]) => ({
  item_ref: name,
  package_ref: 'package',
  subject_digest: digest,
  state: 'waiting',
  subject: { kind, subject_ref: `subject-${name}`, definition: '一把旧伞', media },
})
/**
 * The requirement id is made from the name, so bindings with different names never share one.
 */
const binding = (name: string, kind: string) => ({
  item_ref: name,
  requirement_id: `needs-${name}`,
  kind,
  subject_ref: `subject-${name}`,
  definition: '旧物',
})
/**
 * Valid as it stands: an active round may lack a deadline, whereas a settled one must not have
 * any.
 */
const billing = (more: object) => ({
  state: 'active',
  round: 1,
  deadline: null,
  cost_pending: false,
  held_points: 90,
  settled_points: 0,
  released_points: 0,
  ...more,
})
// Each row breaks one rule. The short summary, for example, names no requirement while the
// bindings hold one.
it.each([
  ['a delivery without the key of its film', { final_delivery: { state: 'awaiting-content', asset_id: 'asset' } }],
  ['a settled bill with a deadline', { point_billing: billing({ state: 'settled', deadline: 9 }) }],
  ['a summary too short', { requirements: { bindings: [binding('a', 'prop')], summary: [] } }],
  ['two pictures in one role', { items: [item('a', 'prop', [medium('main'), medium('main')])] }],
  ['an item twice', { items: [item('a', 'prop'), item('a', 'scene')] }],
  ['a size that begins with zero', { items: [item('a', 'prop', [{ ...medium('main'), byte_count: '07' }])] }],
  [
    'a comment that says nothing',
    {
      draft: {
        pending: {
          operation_key: 'op',
          package_ref: 'p',
          action: 'feedback',
          item_ref: 'a',
          subject_digest: digest,
          comment: ' ',
        },
      },
    },
  ],
])('refuses a production with %s', (_, breach) => {
  // The call is wrapped in a function so that expect can catch what it throws. Every breach ends
  // in the same message.
  expect(() => decodePromoCreation(creation(breach))).toThrow('制作服务返回的数据暂不可用，请重新读取')
})

it('reads what is open as open', () => {
  const awaiting = { state: 'awaiting-content', asset_id: 'asset', media_id: null }
  const read = decodePromoCreation(
    creation({
      final_delivery: awaiting,
      point_billing: billing({}),
      can_request_admission: 'yes',
      first_assets: null,
    }),
  )
  // The flag sent as 'yes' is read as false instead of refusing the record, and a null for
  // first_assets is accepted.
  expect(read).toMatchObject({ final_delivery: awaiting, can_request_admission: false, revocation_pending: false })
})

it('numbers what the story asks for, people and their looks together', () => {
  const bindings = [
    binding('a', 'character_identity'),
    binding('b', 'character_look'),
    binding('c', 'prop'),
    binding('d', 'character_identity'),
  ]
  // Identities and looks share one counter, in the order of the bindings: a is 1, b is 2 and d is
  // 3. The prop between them has its own counter and starts at 1.
  const rows = promoRequirementRows(decodePromoCreation(creation({ requirements: { bindings } })))
  expect(rows.map(({ name }) => name)).toEqual(['角色 1', '角色造型 2', '道具 1', '角色 3'])
})

/**
 * No issue code is set unless `more` brings one, since it is spread last.
 */
const assembly = (state: string, more: object = {}) => ({ assembly: { state, issue_code: null, ...more } })
const requirements = { bindings: [binding('a', 'prop')] }

// Rows give the facts, the expected status and the expected message. A known issue code changes
// the text of a blocked preparation, while an unfamiliar one falls back to the general text for
// its state. An abandoned production counts as stopped even with an item still waiting, and an
// empty message means there is nothing to explain.
it.each([
  [assembly('waiting_candidates'), 'preparing', '正在等待故事资产需求，可保存后稍后继续'],
  [{ ...assembly('waiting_candidates'), requirements }, 'ready', '故事需求已整理，候选资产尚未就绪'],
  [assembly('blocked', { next_attempt_at: 5 }), 'blocked', '准备服务暂时中断，系统会稍后自动检查；已有成果已保留'],
  [
    assembly('blocked', { issue_code: 'requirement_plan_locked' }),
    'blocked',
    '准备已暂停：已有需求计划与本次整理结果不同，需核对原计划',
  ],
  [
    assembly('authorization_required', { issue_code: 'new_code' }),
    'unavailable',
    '准备已暂停：服务配置或访问权限需要恢复，已有成果已保留',
  ],
  [{ state: 'abandoned', items: [item('a', 'prop')] }, 'stopped', '本次制作已结束'],
  [{ items: [item('a', 'prop')] }, 'ready', ''],
])('tells how the preparation stands: %o', (facts, status, message) => {
  const read = decodePromoCreation(creation(facts))
  expect([promoPreparationStatus(read), promoPreparationMessage(read)]).toEqual([status, message])
})

it('lets only what can be judged be judged', () => {
  const judge = (...items: object[]) => {
    const read = decodePromoCreation(creation({ items }))
    // Each pair says whether the item can be accepted and whether feedback can be sent.
    return read.items.map((one) => [canAcceptPromoItem(read, one), canSendPromoFeedback(read, one)])
  }
  const pair = [medium('front'), medium('back')]
  // One picture allows both. Two pictures allow acceptance but no feedback, and so does a
  // character identity without pictures. A prop without pictures allows neither.
  expect(
    judge(item('a', 'prop'), item('b', 'scene', pair), item('c', 'character_identity', []), item('d', 'prop', [])),
  ).toEqual([
    [true, true],
    [true, false],
    [true, false],
    [false, false],
  ])
})

// A server code can say more than the status: this 410 is reported as a conflict with its own
// text. An error without a status counts as unavailable, and its message asks for the original
// operation to be checked.
it.each([
  [{ status: 403 }, 'forbidden', '登录或作品访问权限已变化，请重新进入'],
  [
    { status: 410, serverCode: 'promo_review_source_version_changed' },
    'conflict',
    '故事版本已更新，请返回故事卡重新发起制作',
  ],
  [{ status: 409 }, 'conflict', '制作进度已变化，请读取最新内容后再保存'],
  [{ status: 422, serverCode: 'not-a-code' }, 'unavailable', '请求结果暂未确认，请重试核对原操作'],
  [new Error('Network request failed'), 'unavailable', '请求结果暂未确认，请重试核对原操作'],
])('says what a failure %o means', (failure, kind, message) => {
  expect(toPromoServiceError(failure)).toMatchObject({ kind, message })
  expect(toPromoServiceError({ status: 422, serverCode: 'not-a-code' })).toMatchObject({ status: 422 })
  // This server code is left out of the result, though the status that came with it is kept.
  expect(toPromoServiceError({ status: 422, serverCode: 'not-a-code' }).serverCode).toBeUndefined()
})
