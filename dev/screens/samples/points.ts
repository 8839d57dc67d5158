/*
 * Prepares sample states for six points screens: purchase, outcome, center, record detail, tasks
 * and referrals. Ledger rows, a balance, list states and daily progress are plain constants that
 * the states spread and override. Outcome states take a longer path: a raw order goes through the
 * app's own decoder, and the result goes to the functions that describe it, so those samples
 * follow the real wording code. The shared constants are reused between screens, so an edit to one
 * can alter several states.
 */
import type { PointsLedgerItem } from '@/features/wallet/points/points-ledger'
import { decodePointOrder } from '@/features/wallet/payments/point-order'
import type { PaymentProviderCapability } from '@/features/wallet/payments/payment-capability'
import { describeOrderFacts } from '@/features/wallet/points/outcome/order-facts'
import { describeOutcome } from '@/features/wallet/points/outcome/points-outcome-view'
import { sampleOf } from '../screen-sample'

/**
 * The extra fields are spread last and win over the defaults, as when a purchase replaces category
 * and categoryCode. Unless replaced, sourceLabel repeats the title. The type assertion checks less
 * than an annotation would, so a field newly required by the ledger type may go unnoticed here.
 */
const row = (id: string, title: string, amount: string, more: Partial<PointsLedgerItem> = {}) =>
  ({
    id,
    title,
    amount,
    category: '活动积分',
    categoryCode: 'activity',
    occurredAt: '2026/12/24 09:05',
    sourceLabel: title,
    balanceAfterMinor: 4200,
    ...more,
  }) as PointsLedgerItem
/**
 * Named apart from the list because the record detail screen opens this same row.
 */
const watched = row('1', '观看短剧奖励', '+200')
const bought = row('2', '购买积分', '+1,000', { category: '增购积分', categoryCode: 'purchased' })
/**
 * The failed order is written out instead of using row, since it has a failedOrderId and neither a
 * source label nor a balance after it. Its categoryCode needs the const assertion to stay a
 * literal type.
 */
const items = [
  watched,
  bought,
  {
    id: '3',
    failedOrderId: 'o',
    title: '购买积分',
    amount: '支付失败',
    category: '增购积分 · 支付未成功',
    categoryCode: 'purchased' as const,
    occurredAt: '2026/12/23 21:40',
  },
  row('4', '邀请注册奖励', '+100'),
]
/**
 * The escape is the Unicode minus sign U+2212, not the keyboard hyphen. This row is left out of
 * items and appears only as a detail record.
 */
const spent = row('5', '创作积分消耗', '\u221250', { category: '积分消耗', categoryCode: 'consumed' })
/**
 * The parts must add up: 3000 purchased and 1200 from activity make the 4200 available, which
 * equals the posted amount because nothing is pending.
 */
const balance = {
  postedMinor: 4200,
  pendingMinor: 0,
  availableMinor: 4200,
  sources: { purchasedMinor: 3000, activityMinor: 1200 },
}
/**
 * The items and cursor stand both at the top level and inside page, so a change to one has to be
 * made in the other too.
 */
const rows = { items, nextCursor: 'next', page: { items, nextCursor: 'next' }, running: null, failed: null }
/**
 * A null page stands for a list that has not been read yet. The loading and failed states build on
 * it by setting running or failed.
 */
const none = { items: [], nextCursor: null, page: null, running: null, failed: null }
/**
 * Differs from none in having a page: the read has finished and found no rows.
 */
const empty = { ...none, page: { items: [], nextCursor: null } }
/**
 * The const assertion keeps tab and category as literal types when the states spread this object.
 */
const given = { title: '积分中心', balance, tab: 'increase', category: 'all' } as const
/**
 * The watching figures agree with each other: 720,000 ms is 12 minutes, short of the 30 in
 * watchMinutes, so watchGranted is false.
 */
const progress = {
  day: '2026-12-24',
  newcomer: false,
  loginGranted: true,
  loginPoints: 0,
  earnedPoints: 1020,
  watchMs: 720_000,
  watchMinutes: 30,
  watchPoints: 20,
  watchGranted: false,
  signupPoints: 200,
  promoPoints: 100,
  inviteEarnedPoints: 1000,
  viewThreshold: 20,
  viewFirst: 20,
  viewEach: 1,
  viewCap: 500,
  viewEarnedPoints: 0,
}
/**
 * The two friends differ in generatedPromo, so the list shows both cases side by side.
 */
const friends = [
  { publicUserId: '820140350', registeredAt: '2026-12-23T09:05:00Z', generatedPromo: true },
  { publicUserId: '820140387', registeredAt: '2026-12-20T13:40:00Z', generatedPromo: false },
]
/**
 * Takes running and failed from rows but must replace the items and the cursor in both places;
 * otherwise ledger rows or the 'next' cursor would remain in one of them.
 */
const referrals = { ...rows, items: friends, nextCursor: null, page: { items: friends, nextCursor: null } }
const tasks = { progress, visible: true, welcomeKey: '' }
const shell = { bodyMode: 'overlay', insetTop: 'chrome' } as const

const wechat = {
  provider: 'wechat',
  clientAction: 'wechat_app',
  mode: 'wechat',
  fundsScope: 'real',
  paymentEnabled: true,
} as const
/**
 * The annotation checks the finished object against the real capability type, which the bare
 * constant above does not do.
 */
const capability: PaymentProviderCapability = { ...wechat, withdrawalEnabled: true, zeroRealFunds: false }
/**
 * The ids 'p' and 'o' and the amount of 600 repeat those of the order built in outcomeOf. Change
 * them together, or the payment no longer belongs to its order.
 */
const payment = {
  paymentId: 'p',
  payableId: 'o',
  payableType: 'point_order',
  channel: 'wechat',
  fundsScope: 'real',
  amountMinor: 600,
  refundedMinor: 0,
  paidAt: '2026-12-24T01:05:00Z',
  providerReference: '4200001234567890',
}
/** How the purchase page's successor tells of an order in this state. */
function outcomeOf(state: string, trouble = '', mayBePaid = false) {
  // One comparison decides the payment facts, so they cannot disagree: 'succeeded' gives captured
  // and pointsGranted as true, while 'pending', 'failed' and 'cancelled' give false for both.
  const isPaid = state === 'succeeded'
  // The raw record passes through the app's decoder, which reports success in ok. The snapshot of
  // 60 points for 600 is the same offer as the first entry in packages.
  const order = decodePointOrder({
    orderId: 'o',
    orderNo: 'PT202612240905001234',
    state,
    paymentState: state,
    paymentId: 'p',
    fundsScope: 'real',
    payment: { ...payment, state, captured: isPaid },
    paymentChannel: 'wechat',
    pointsGranted: isPaid,
    priceSnapshot: { packageId: 'points-60', pointsGranted: 60, priceCnyMinor: 600 },
  })
  // Any trouble text discards the order, even one that decoded well: the unreadable state passes
  // 'pending' with a text and ends with null. A sample the decoder turns down also becomes null
  // here without throwing, so a mistake in the record shows up as a missing order.
  const known = order.ok && !trouble ? order.data : null
  // With test funds, an order can be paid here, where there is no wallet.
  const rest = { capability: { ...capability, mode: isPaid ? 'wechat' : 'sandbox' }, doubt: null, mayBePaid } as const
  // Refreshing is offered exactly when there is a trouble text. Without a known order the facts
  // are an empty list, as describeOrderFacts is called with decoded data only.
  return {
    view: describeOutcome({ order: known, trouble, canRefresh: trouble !== '', ...rest }),
    facts: known ? describeOrderFacts(known) : [],
  }
}

/**
 * The prices keep one rate of 10 minor units a point: 600 for 60, 3000 for 300 and 12,800 for
 * 1280.
 */
const packages = [
  { id: '60', points: 60, amountMinor: 600, description: '' },
  { id: '300', points: 300, amountMinor: 3000, description: '' },
  { id: '1280', points: 1280, amountMinor: 12_800, description: '' },
]
/**
 * The selectedId has to name an entry in packages. The loading and failed states empty the
 * packages but keep this id, so there the selection points at nothing.
 */
const purchase = { packages, selectedId: '60', ctaLabel: '确认支付', showCenterShortcut: true }

/**
 * The open and unchecked outcomes are built from the same pending order and differ only in
 * mayBePaid. In the center's failed state the balance and the list fail separately, through
 * balanceError and the list's failed entry.
 */
export default {
  PointsPurchaseScreen: sampleOf(() => import('@/features/wallet/points/purchase/PointsPurchaseScreen.vue'), {
    route: 'pages/me/points-buy',
    shell,
    states: {
      ready: purchase,
      loading: { ...purchase, packages: [], loading: true },
      failed: {
        ...purchase,
        packages: [],
        ctaLabel: '重新加载积分包',
        retryAvailable: true,
        errorMessage: '暂时无法读取可购买的积分，请稍后重试。',
      },
      earlier: {
        ...purchase,
        lastPurchase: { orderId: 'o', text: '上次购买的 3,000 积分已到账', read() {} },
        paymentNote: '当前为沙箱测试，不会扣真实资金。',
      },
      inStore: {
        ...purchase,
        isInStore: true,
        ctaLabel: '查询购买结果',
        retryAvailable: true,
        selectionLocked: true,
        paymentNote: '交易仍待 Apple 确认，请稍后查看结果。',
      },
      overdueInStore: {
        ...purchase,
        isInStore: true,
        ctaLabel: '查询购买结果',
        retryAvailable: true,
        selectionLocked: true,
        canBuyAnew: true,
        paymentNote: 'Apple 购买待确认。长时间未更新可到帮助与反馈联系客服。',
      },
      again: {
        ...purchase,
        inspectRetryAvailable: true,
        paymentNote: '当前为沙箱测试，不会扣真实资金。',
        retryNotice: '原订单：60 积分 · ¥6.00。当前套餐：60 积分 · ¥7.00。请核对后确认新购。',
      },
    },
  }),
  PointsOutcomeScreen: sampleOf(() => import('@/features/wallet/points/outcome/PointsOutcomeScreen.vue'), {
    route: 'pages/me/points-success',
    shell,
    states: {
      paid: outcomeOf('succeeded'),
      open: outcomeOf('pending'),
      unchecked: outcomeOf('pending', '', true),
      failed: outcomeOf('failed'),
      cancelled: outcomeOf('cancelled'),
      loading: { ...outcomeOf('pending'), loading: true },
      unreadable: outcomeOf('pending', '暂时无法刷新订单，可稍后在订单记录查看。'),
    },
  }),
  PointsCenterScreen: sampleOf(() => import('@/features/wallet/points/ledger/PointsCenterScreen.vue'), {
    route: 'pages/me/points-center',
    shell,
    states: {
      ready: { ...given, list: rows },
      empty: { ...given, tab: 'consume', balance: { ...balance, sources: null }, list: empty },
      loading: { ...given, balance: null, balanceLoading: true, list: { ...none, running: 'first' } },
      failed: {
        ...given,
        balance: null,
        balanceError: '余额暂时无法加载',
        list: { ...none, failed: { load: 'first', why: { ok: false } } },
      },
    },
  }),
  PointsRecordDetailScreen: sampleOf(() => import('@/features/wallet/points/ledger/PointsRecordDetailScreen.vue'), {
    route: 'pages/me/points-center',
    shell,
    states: { activity: { record: watched }, purchased: { record: bought }, spent: { record: spent } },
  }),
  PointsTasksScreen: sampleOf(() => import('@/features/wallet/rewards/PointsTasksScreen.vue'), {
    route: 'pages/me/points-tasks',
    shell,
    states: {
      ready: tasks,
      welcome: { ...tasks, welcomeKey: 'sample' },
      loading: { ...tasks, progress: null },
      failed: { ...tasks, progress: null, failed: true },
    },
  }),
  PointsReferralsScreen: sampleOf(() => import('@/features/wallet/rewards/PointsReferralsScreen.vue'), {
    route: 'pages/me/points-referrals',
    shell,
    states: {
      ready: { progress, referrals },
      empty: { progress, referrals: empty },
      loading: { progress: null, referrals: { ...none, running: 'first' } },
      failed: {
        progress: null,
        progressFailed: true,
        referrals: { ...none, failed: { load: 'first', why: { ok: false } } },
      },
    },
  }),
}
