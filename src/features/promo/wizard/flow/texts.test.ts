/*
 * Checks the Chinese sentences that people read about points and about the preparation of assets.
 * Tables pair the expected text with the facts that must yield it. For billing and preparation,
 * each case states only what differs from a calm baseline, and the production record goes through
 * decodePromoCreation before a text is made of it.
 */
import { expect, it } from 'vitest'
import { decodePromoCreation } from '../../creations/creation-record'
import { billingStatusText, describeStart } from './billing-texts'
import { describePreparing, type PreparationFacts } from './preparation-view'
import { creation } from '../../creations/test-creation'

/**
 * Ends all three messages below, also the one where it follows a comma instead of a full stop.
 */
const AFTER = '各环节完成后按实际费用扣除。'

// With 1,000 required and 400 available the message names the gap of 600. A balance equal to the
// requirement is enough, as 100 of 100 shows. An unknown balance (null) after a refusal still
// counts as too little, but no figure is given.
it.each([
  ['积分不足', `开始时需至少 1,000 积分。当前可用 400，还差 600 积分。${AFTER}`, { required: 1000, available: 400 }],
  ['开始生成宣发？', `开始时需至少 100 积分。不冻结积分，${AFTER}`, { required: 100, available: 100 }],
  [
    '积分不足',
    `开始时需至少 100 积分。当前可用积分不足。${AFTER}`,
    { required: 100, available: null, isRefused: true },
  ],
])('asks "%s"', (title, message, confirmation) => {
  expect(describeStart(confirmation)).toMatchObject({ title, message })
})

const billing = {
  state: 'active',
  round: 1,
  deadline: null,
  cost_pending: false,
  held_points: 1200,
  settled_points: 300,
  released_points: 0,
}
// Held points are only mentioned once a deadline is set: the first case also has 1,200 held, but
// its deadline is null. In the last case the 1,200 held split into 300 settled and 900 released.
it.each([
  ['按环节结算，累计扣除 300 积分', billing, {}],
  ['本轮已冻结 1,200 积分', { ...billing, deadline: 9 }, {}],
  ['正在结算积分', billing, { final_delivery: { state: 'stored', asset_id: 'a', media_id: 'm' } }],
  [
    '累计扣除 300 积分，本轮释放 900 积分，费用核对中',
    { ...billing, state: 'timed_out', released_points: 900, cost_pending: true },
    {},
  ],
])('says of the points "%s"', (text, point_billing, more) => {
  expect(billingStatusText(decodePromoCreation(creation({ point_billing, ...more })))).toBe(text)
})

const calm: PreparationFacts = {
  production: null,
  isRunning: false,
  hasFailed: false,
  isPreparationPending: false,
  isWorkbenchPending: false,
  pageError: '',
  isEntering: true,
  isRecovering: false,
  canReload: false,
  objects: null,
}
const requirements = { bindings: [] }
const assembly = (state: string, more: object = {}) => ({ assembly: { state, issue_code: null, ...more } })
const first = (confirmation: object | null, state = 'preparing') => ({
  requirements,
  first_assets: { state, items: [], confirmation },
})

// The same 'preparing' assembly gives three different titles here, because a failed read and an
// unanswered request each take precedence over it. The progress (1/4) comes from ready and total
// of the confirmation, and a blocked entry replaces it with the reason.
it.each<[string, string | undefined, object | null, Partial<PreparationFacts>]>([
  ['视频所需资产正在整理中', undefined, null, {}],
  ['网络不通', '重新加载资产', null, { canReload: true, pageError: '网络不通' }],
  ['视频所需资产正在整理中', undefined, assembly('preparing'), {}],
  [
    '资产整理暂时中断',
    '核对原稿并继续',
    assembly('blocked', { can_retry: true, issue_code: 'storyboard_draft_invalid' }),
    {},
  ],
  ['暂时无法读取制作状态', '重新检查', assembly('preparing'), { hasFailed: true, pageError: '稍后' }],
  ['准备请求结果待核对', '核对原操作', assembly('preparing'), { isPreparationPending: true }],
  ['可以开始准备故事资产', '开始准备', { can_request_admission: true }, {}],
  ['正在准备待确认图片（1/4）', undefined, first({ ready: 1, total: 4, blocked: null }), {}],
  [
    '阿岚，已达本次出图额度',
    '查看进度',
    first({ ready: 1, total: 4, blocked: { display_name: '阿岚', issue_code: 'budget_limited' } }),
    {},
  ],
  ['待确认图片暂时无法准备', '查看进度', first(null, 'stopped'), {}],
])('says "%s" and offers "%s" while the assets are prepared', (title, label, production, facts) => {
  // A null production stays null and is not decoded, which stands for a page that has no record
  // yet.
  const record = production && decodePromoCreation(creation(production))
  const view = describePreparing({ ...calm, production: record, ...facts })
  expect([view.title, view.button?.label]).toEqual([title, label])
})
