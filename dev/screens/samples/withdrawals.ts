/*
 * Sample states for five screens of earnings and withdrawals, from the earnings center through the
 * application and its result to the records and the detail of one. Withdrawals and earnings pass
 * through the app's own decoders, so the screens get them as decoded values. The states combine
 * these records with a capability for sandbox funds, one for real funds or the unread one.
 */
import { decodeAdvertisingEarnings } from '@/features/wallet/withdrawals/earnings-entries'
import {
  UNREAD_CAPABILITY,
  type WithdrawalCapability,
  type WithdrawalSnapshot,
} from '@/features/wallet/withdrawals/withdrawal-calls'
import { decodeWithdrawalRecord, type WithdrawalRecord } from '@/features/wallet/withdrawals/withdrawal-record'
import { sampleOf } from '../screen-sample'

/**
 * Shared by all five screens. Without "as const" both values would widen to string and no longer
 * fit the unions in ScreenSample.
 */
const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const

/**
 * Only the reason and the scope are set here. Every other field stays as in UNREAD_CAPABILITY,
 * which the loading and failed states also use.
 */
const sandbox: WithdrawalCapability = { ...UNREAD_CAPABILITY, reasonCode: 'finance_sandbox', fundsScope: 'sandbox' }
const real: WithdrawalCapability = {
  readiness: 'ready',
  reasonCode: 'payout_provider_unavailable',
  fundsScope: 'real',
  message: '提现申请与进度以服务端回执为准。',
}

/**
 * The id is made of state and date, so two samples must not agree in both. "more" is spread last:
 * it can add fields, such as providerReference, or replace defaults, as destinationType and
 * amountMinor are replaced for the open withdrawal.
 */
function withdrawalOf(state: string, createdAt: string, more: object = {}): WithdrawalRecord {
  const record = decodeWithdrawalRecord({
    withdrawalId: `${state}-${createdAt}`,
    amountMinor: 50_000,
    destinationType: 'wechat',
    state,
    createdAt,
    ...more,
  })
  // The decoder returns nothing usable for input that it doesn't accept. Throwing stops the whole
  // module at once; a null let through would look like the "unknown" states below, which pass a
  // null record deliberately.
  if (!record) throw new Error(`no withdrawal: ${state}`)
  return record
}
const done = withdrawalOf('succeeded', '2026-12-20T02:30:00Z', { providerReference: 'INT20261220103000' })
/**
 * Amounts are in minor units, 100 to the yuan: 128 050 is 1280.50, and the default of 50 000 is
 * 500.00.
 */
const open = withdrawalOf('submitted', '2026-12-24T01:05:00Z', { destinationType: 'alipay', amountMinor: 128_050 })
const failed = withdrawalOf('failed', '2026-11-28T06:12:00Z', { riskReasonCode: '收款账号未实名' })

/**
 * A gain, a deduction, a zero and a six-figure amount. Dates run backwards from the 23rd to the
 * 20th, so the newest comes first. The day's last digit is 3 - day, which holds for four entries;
 * a fifth would give the broken date 2026-12-2-1.
 */
const advertising = [4620, -1230, 0, 123_456].map((signedAmountMinor, day) => ({
  postingId: String(day),
  signedAmountMinor,
  createdAt: `2026-12-2${3 - day}T08:00:00Z`,
}))
/**
 * Records are listed with the newest first, by hand: 24 December, 20 December, 28 November.
 */
const snapshot: WithdrawalSnapshot = {
  availableAmountCents: 286_740,
  earnings: decodeAdvertisingEarnings(advertising),
  records: [open, done, failed],
}
/**
 * Zero and empty lists belong to somebody who has earned nothing. Where the snapshot couldn't be
 * read or is still loading, the states pass null instead.
 */
const newcomer: WithdrawalSnapshot = { availableAmountCents: 0, earnings: [], records: [] }

/**
 * 50 000 lies within the 286 740 available, so canSubmit is true. Nothing derives it: each state
 * that sets amount to 0 also has to set canSubmit to false.
 */
const apply = { amount: 50_000, method: 'wechat', snapshot, capability: sandbox, canSubmit: true } as const
const loadError = '暂时无法读取，请重试'

/**
 * A withdrawal can be missing in two ways: null as a whole while it loads or after a failure, or
 * present with a null record when its outcome is unknown. The empty list of records still holds
 * one, a succeeded withdrawal under the filter "failed", so it is empty because nothing matches.
 */
export default {
  EarningsCenterScreen: sampleOf(() => import('@/features/wallet/withdrawals/EarningsCenterScreen.vue'), {
    route: 'pages/me/earnings-center',
    shell,
    states: {
      ready: { tab: 'traffic', snapshot, capability: sandbox },
      real: { tab: 'reward', snapshot, capability: real },
      empty: { tab: 'traffic', snapshot: newcomer, capability: sandbox },
      loading: { tab: 'traffic', snapshot: null, capability: UNREAD_CAPABILITY },
      failed: { tab: 'traffic', snapshot: null, capability: UNREAD_CAPABILITY, loadError },
    },
  }),
  WithdrawalApplyScreen: sampleOf(() => import('@/features/wallet/withdrawals/WithdrawalApplyScreen.vue'), {
    route: 'pages/me/withdraw-apply',
    shell,
    states: {
      ready: apply,
      sending: { ...apply, deed: 'submit', controlsDisabled: true },
      open: {
        ...apply,
        amount: 0,
        canSubmit: false,
        controlsDisabled: true,
        recoveringRequest: true,
        capability: real,
        message: '申请结果待核验，请查询原申请。核验完成前不会创建另一笔申请。',
      },
      refused: { ...apply, message: '可提现余额已变化，请重新核对余额和金额后申请' },
      empty: { ...apply, amount: 0, snapshot: newcomer, canSubmit: false },
      loading: { ...apply, amount: 0, snapshot: null, canSubmit: false, controlsDisabled: true },
      failed: { ...apply, amount: 0, snapshot: null, canSubmit: false, controlsDisabled: true, loadError },
    },
  }),
  WithdrawalSuccessScreen: sampleOf(() => import('@/features/wallet/withdrawals/WithdrawalSuccessScreen.vue'), {
    route: 'pages/me/withdraw-success',
    shell,
    states: {
      ready: { withdrawal: { record: done, capability: sandbox } },
      real: { withdrawal: { record: done, capability: real } },
      refused: { withdrawal: { record: failed, capability: sandbox } },
      unknown: { withdrawal: { record: null, capability: sandbox } },
      loading: { withdrawal: null },
      failed: { withdrawal: null, loadError },
    },
  }),
  WithdrawalRecordsScreen: sampleOf(() => import('@/features/wallet/withdrawals/WithdrawalRecordsScreen.vue'), {
    route: 'pages/me/withdraw-records',
    shell,
    states: {
      ready: { filter: 'all', records: snapshot.records, capability: sandbox },
      empty: { filter: 'failed', records: [done], capability: real },
      loading: { filter: 'all', records: null, capability: UNREAD_CAPABILITY },
      failed: { filter: 'all', records: null, capability: UNREAD_CAPABILITY, loadError },
    },
  }),
  WithdrawalDetailScreen: sampleOf(() => import('@/features/wallet/withdrawals/WithdrawalDetailScreen.vue'), {
    route: 'pages/me/withdraw-record-detail',
    shell,
    states: {
      ready: { withdrawal: { record: done, capability: sandbox } },
      open: { withdrawal: { record: open, capability: real } },
      refused: { withdrawal: { record: failed, capability: sandbox } },
      unknown: { withdrawal: { record: null, capability: sandbox } },
      loading: { withdrawal: null },
      failed: { withdrawal: null, loadError },
    },
  }),
}
