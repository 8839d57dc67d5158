/*
 * Holds the state of the sponsoring sheet and leads it from an amount through payment to a result.
 * Loading reads the sponsorship and the payment methods together; an order the server already
 * knows skips to the result. Paying stores an attempt under its account and video before sending
 * it, and repeats that attempt until its outcome is known. Since the sheet can be closed or
 * reopened during a call, code after an await checks isCurrent, or compares order or attempt,
 * before it changes what is shown.
 */
import { computed, shallowReactive, shallowRef } from 'vue'
import { failureFacts, isOutcomeUnknown } from '@/api/api-client-error'
import { showScopedToast } from '@/components/toast/scoped-toast'
import { getAccountState } from '@/features/account/account-state'
import { UNAVAILABLE_PAYMENT_CAPABILITY, type WalletProvider } from '../payments/payment-capability'
import {
  chooseUsableMethod,
  findInstalledWallets,
  findPaymentObstacle,
  listPaymentMethods,
  readPaymentMethod,
  savePaymentMethod,
  type PaymentMethodOption,
} from '../payments/payment-methods'
import { fetchPaymentCapability, resolvePaymentRoute } from '../payments/payment-route'
import { isPaymentOpen } from '../payments/payment-wait'
import { isWalletPaymentClient } from '../payments/wallet-hand-off'
import {
  createPromoSponsorshipOrder,
  fetchPromoSponsorship,
  newPromoRequestId,
  promoSupportErrorText,
  reconcileSponsorshipOrder,
  type PromoSponsorAttempt,
  type PromoSponsorshipStatus,
} from './promo-support-calls'
import type { SponsoredMarks } from './sponsored-marks'
import { sponsorshipCheckAnswer, type SponsorshipOrder } from './sponsorship-order'
import { canResumeSponsorshipPayment, missingWalletAdvice, paySponsorship } from './sponsorship-payment'
import { pairOf, type PromoSupportPanel, type SupportPanel } from './support-panel'

export type PromoSupportStage = 'amount' | 'payment' | 'result'

const PURPOSE = 'production-service'
const NOT_RESUMABLE = '当前设备或支付方式暂不可继续付款'
/**
 * States that earn the sponsored mark, among them refunds and chargebacks. A pending or failed
 * order earns none.
 */
const TAKEN: readonly unknown[] = ['paid', 'refunded', 'refunding', 'refund_review', 'chargeback']

/** From the choice of an amount to what became of the order. */
export function createPromoSponsoring(support: SupportPanel, marks: SponsoredMarks) {
  const { panel, busy, error, isCurrent, run } = support
  const sponsorship = shallowRef<PromoSponsorshipStatus | null>(null)
  const sponsorOrder = shallowRef<SponsorshipOrder | null>(null)
  const stage = shallowRef<PromoSupportStage>('amount')
  const selectedAmount = shallowRef<number | null>(null)
  const selectedProvider = shallowRef<WalletProvider>(readPaymentMethod() ?? 'wechat')
  const paymentMethods = shallowRef<readonly PaymentMethodOption[]>([])
  const capability = shallowRef(UNAVAILABLE_PAYMENT_CAPABILITY)
  /** What the server may have made an order of. Nothing else is sent for this person and video before it has answered. */
  const attempts = shallowReactive(new Map<string, PromoSponsorAttempt>())

  // Null while the panel is closed or open for something else, such as wishes.
  const sponsorPanel = (): PromoSupportPanel | null => (panel.value?.kind === 'sponsor' ? panel.value : null)
  const attemptOf = (one: PromoSupportPanel | null) => (one ? attempts.get(pairOf(one)) : undefined)
  // A method missing from the list counts as unusable, so nothing is usable before the methods are
  // read.
  const isUsable = (method: WalletProvider): boolean =>
    paymentMethods.value.some(({ id, disabled }) => id === method && !disabled)

  const paymentRoute = computed(() =>
    resolvePaymentRoute(capability.value, isWalletPaymentClient(PURPOSE), selectedProvider.value),
  )
  const paymentObstacle = computed(() =>
    findPaymentObstacle(paymentMethods.value, selectedProvider.value, paymentRoute.value.blockedMessage),
  )
  const sandbox = computed(() => capability.value.fundsScope === 'sandbox')
  const lockedSponsorAttempt = computed(() => attemptOf(sponsorPanel()) !== undefined)
  // Builds a whole attempt just to see whether one is possible. Its request id is thrown away;
  // order() makes the one that is sent.
  const canPay = computed(() => createAttempt() !== null)
  const canResumePayment = computed(() => {
    const order = sponsorOrder.value
    return order !== null && canResumeSponsorshipPayment(order, capability.value, paymentMethods.value)
  })

  /** Why it can't be paid any further here. */
  const resumeAdvice = computed(() =>
    sponsorOrder.value ? missingWalletAdvice(sponsorOrder.value, paymentMethods.value) : '',
  )

  /** Null while something that it needs is missing. */
  function createAttempt(): PromoSponsorAttempt | null {
    const { fundsScope: expectedFundsScope } = capability.value
    const { route: channel } = paymentRoute.value
    const amountMinor = selectedAmount.value
    if (amountMinor === null || !expectedFundsScope || channel === 'blocked') return null
    if (!isUsable(selectedProvider.value)) return null
    return { amountMinor, channel, expectedFundsScope, idempotencyKey: newPromoRequestId() }
  }

  // Deletes only the very attempt that was answered, compared by identity, so a late answer can't
  // remove a newer one for the same account and video.
  function dropAttempt(one: PromoSupportPanel, attempt: PromoSponsorAttempt): void {
    if (attemptOf(one) === attempt) attempts.delete(pairOf(one))
  }

  // Reads without storing, so that callers can check isCurrent before takePayments replaces what
  // the sheet shows.
  async function readPayments() {
    const found = await fetchPaymentCapability(PURPOSE)
    return { found, methods: await listPaymentMethods(found, isWalletPaymentClient(PURPOSE), 'wechat') }
  }

  function takePayments({ found, methods }: Awaited<ReturnType<typeof readPayments>>): void {
    capability.value = found
    paymentMethods.value = methods
  }

  function begin(): void {
    sponsorship.value = null
    sponsorOrder.value = null
    selectedAmount.value = null
    stage.value = 'amount'
  }

  // Fills the sheet in a fixed order: begin() clears the old values, and takePayments must run
  // before selectProviderOf, which chooses from the new methods.
  async function readSponsorship(one: PromoSupportPanel): Promise<void> {
    const take = marks.beginReading(one.releaseId)
    const [status, payments] = await Promise.all([fetchPromoSponsorship(one.releaseId), readPayments()])
    if (!isCurrent(one)) return
    take(status.hasSponsored)
    begin()
    sponsorship.value = status
    takePayments(payments)
    const attempt = attemptOf(one)
    // An unanswered attempt keeps its amount. With 990, 1990 and 5000 on offer, a fresh sheet
    // starts at 990, but one with an open attempt over 1990 stays at 1990.
    selectedAmount.value = attempt?.amountMinor ?? status.amountsMinor[0] ?? null
    selectProviderOf(attempt)
    // An order named by the server settles the question that the attempt kept open, so the attempt
    // goes. The stage changes before the order is read, so that a failure there already counts as
    // one of the result. Passing false keeps the opening of a sheet from starting a payment.
    if (status.myOrderId) {
      attempts.delete(pairOf(one))
      stage.value = 'result'
      await applyOrder(one, await reconcileSponsorshipOrder(status.myOrderId), false)
    } else if (attempt) {
      stage.value = 'payment'
      error.value = '赞助订单暂未确认，请继续核对'
    }
  }

  function selectProviderOf(attempt: PromoSponsorAttempt | undefined): void {
    // A 'sandbox' channel names no wallet, so the choice then falls back to a usable method, as it
    // does without an attempt.
    if (attempt && attempt.channel !== 'sandbox') selectedProvider.value = attempt.channel
    else selectedProvider.value = chooseUsableMethod(paymentMethods.value, selectedProvider.value)
  }

  /** The mark belongs to the person who paid, wherever they look now. */
  function markSponsored({ accountId, releaseId }: PromoSupportPanel, { state }: SponsorshipOrder): void {
    if (getAccountState().getAccountId() === accountId && TAKEN.includes(state)) marks.mark(releaseId)
  }

  // The mark is set before the isCurrent check, so a closed sheet doesn't lose it. Only with
  // isPaying does the order go on to a payment.
  async function applyOrder(one: PromoSupportPanel, order: SponsorshipOrder, isPaying: boolean): Promise<void> {
    markSponsored(one, order)
    if (!isCurrent(one)) return
    sponsorOrder.value = order
    stage.value = 'result'
    if (!isPaying) return
    // The end of a payment can arrive as the returned value or later through ended. Both lead to
    // applyEnd.
    const settled = await paySponsorship({
      orderId: order.orderId,
      prepared: order,
      capability: capability.value,
      isActive: () => isCurrent(one),
      ended: (late) => applyEnd(one, late),
    })
    if (settled) applyEnd(one, settled)
  }

  /** The sheet may have been closed and opened again meanwhile. */
  function applyEnd(one: PromoSupportPanel, order: SponsorshipOrder): void {
    markSponsored(one, order)
    // Compares the order and not isCurrent, so a reopened sheet that shows the same order still
    // gets its end.
    if (!sponsorPanel() || sponsorOrder.value?.orderId !== order.orderId) return
    sponsorOrder.value = order
    // While another call is running, the message is left alone.
    if (!busy.value) error.value = ''
  }

  /** An earlier try may have made an order: the stage of the amount asks for it before anything else. */
  function endRefused(one: PromoSupportPanel, attempt: PromoSponsorAttempt, failure: unknown): void {
    // True also for a reopened sheet, because attempts are found by account and video and not by
    // the panel object.
    const isShown = attemptOf(sponsorPanel()) === attempt
    // Closed and opened again, the sheet may be asking once more: that answer counts.
    if (isShown && !isCurrent(one) && busy.value && stage.value === 'payment') return
    dropAttempt(one, attempt)
    if (!isShown) return
    stage.value = 'amount'
    error.value = promoSupportErrorText(failure, '赞助条件已变化，请刷新后确认')
  }

  // Sends the attempt and then opens the payment. An unknown outcome is thrown on with the attempt
  // still stored, so the next press repeats the same amount, channel and idempotency key, and the
  // server can recognise it. A definite refusal, or a closed wallet, ends in endRefused, which
  // frees the choice again.
  async function order(one: PromoSupportPanel): Promise<void> {
    const attempt = attemptOf(one) ?? createAttempt()
    if (!attempt) return
    // Stored before the request, so that closing the sheet during the call doesn't lose the key.
    attempts.set(pairOf(one), attempt)
    let made: SponsorshipOrder
    try {
      made = await createPromoSponsorshipOrder(one.releaseId, attempt)
    } catch (failure) {
      // A wallet that was closed meanwhile: the viewer must be able to choose the other one.
      const isWalletClosed = failureFacts(failure).serverCode === 'payment_provider_unavailable'
      if (!isWalletClosed && isOutcomeUnknown(failure)) throw failure
      return endRefused(one, attempt, failure)
    }
    // A sheet that was closed and opened again still shows this attempt, and sends it once more.
    if (isCurrent(one) || attemptOf(sponsorPanel()) !== attempt) dropAttempt(one, attempt)
    // The method is remembered only after an order was made with it, and only while
    // selectedProvider still belongs to this sheet.
    if (isCurrent(one)) savePaymentMethod(selectedProvider.value)
    await applyOrder(one, made, true)
  }

  // The second source matters when loading found an order but couldn't read its state:
  // sponsorOrder is still null then, yet myOrderId allows another check.
  const orderId = (): string | undefined => sponsorOrder.value?.orderId ?? sponsorship.value?.myOrderId ?? undefined

  async function check(one: PromoSupportPanel, id: string, resume: boolean): Promise<void> {
    if (resume) {
      // Wallets and capability may have changed since the sheet was loaded, so resuming is judged
      // again on fresh values before the server is asked.
      const payments = await readPayments()
      if (!isCurrent(one)) return
      takePayments(payments)
      if (!canResumePayment.value) {
        error.value = NOT_RESUMABLE
        return
      }
    }
    const asked = await reconcileSponsorshipOrder(id, resume)
    // A wallet that still owes an answer lets no other one open.
    const isHeldUp = resume && isPaymentOpen()
    // isHeldUp is read before this call, because applyOrder starts a payment itself and would blur
    // whether an earlier one was open.
    await applyOrder(one, asked, resume)
    if (!resume) showScopedToast(sponsorshipCheckAnswer(asked), () => isCurrent(one))
    // Said only if the order is still pending afterwards; one that was settled meanwhile needs no
    // such advice.
    if (isHeldUp && isCurrent(one) && sponsorOrder.value?.state === 'pending') error.value = NOT_RESUMABLE
  }

  return {
    sponsorship,
    sponsorOrder,
    stage,
    selectedAmount,
    selectedProvider,
    paymentMethods,
    paymentRoute,
    paymentObstacle,
    sandbox,
    lockedSponsorAttempt,
    canPay,
    canResumePayment,
    resumeAdvice,
    begin,
    // The text is given as a function because readSponsorship moves the stage: a failure after an
    // order was found speaks of the result, an earlier one of loading.
    load: () =>
      run(sponsorPanel(), readSponsorship, () =>
        stage.value === 'result' ? '赞助结果暂未确认，请查询支付结果' : '赞助信息暂时无法加载，请重试',
      ),
    selectAmount(amountMinor: number): void {
      const isOffered = sponsorship.value?.amountsMinor.includes(amountMinor)
      if (!busy.value && stage.value === 'amount' && isOffered) selectedAmount.value = amountMinor
    },
    selectProvider(method: WalletProvider): void {
      // Locked while an attempt is unanswered, since order() would send the stored channel
      // whatever was chosen here.
      if (!busy.value && !lockedSponsorAttempt.value) selectedProvider.value = method
    },
    /** The sponsor may have been away for a wallet that was missing. */
    async findWallets(): Promise<void> {
      const seen = paymentMethods.value
      const methods = await findInstalledWallets(seen)
      // If a load or a resumed check replaced the list during the search, the result rests on old
      // methods and is dropped.
      if (!methods || paymentMethods.value !== seen) return
      paymentMethods.value = methods
      selectProviderOf(attemptOf(sponsorPanel()))
    },
    confirmAmount(): void {
      const isReady = sponsorship.value?.canSponsor === true && selectedAmount.value !== null
      if (!busy.value && isReady) stage.value = 'payment'
    },
    async pay(): Promise<void> {
      if (stage.value === 'payment') await run(sponsorPanel(), order, () => '支付结果暂未确认，请查询支付结果')
    },
    async checkOrder(resume = false): Promise<void> {
      const id = orderId()
      // Resuming is first judged by the values at hand, which saves a call; check() judges it
      // again.
      if (!id || (resume && !canResumePayment.value)) return
      await run(
        sponsorPanel(),
        (one) => check(one, id, resume),
        () => '支付结果暂未确认，请稍后查询',
      )
    },
  }
}
