/*
 * Plays the payment apps that the app hands an order to. `pay` covers the app while `visit` finds
 * the payment at the local back end, settles what happens to it and tells the provider. The deed
 * then comes back as the words of that wallet, resolved for a payment and rejected for a cancelled
 * or failed one. The pose decides which wallets exist, what is done in them, and when or whether
 * the app hears of it.
 */
import type { WalletModule, WalletPayment } from '@/platform/shell'
import { coverApp, hesitate } from './cover-app'
import type { Pose } from './pose'
import { askInWallet, type Seller, type WalletDeed } from './wallet-screen'

interface PosedWallet extends Seller {
  /** What it says, each in its own way. Leaving it without a decision brings no word. */
  words: Record<Exclude<WalletDeed, 'leaves'>, object>
  /** Finds the payment in what the server has prepared. */
  paymentIdOf(orderInfo: WalletPayment['orderInfo']): string | null
}

const WALLETS: Record<WalletPayment['provider'], PosedWallet> = {
  alipay: {
    name: '支付宝',
    color: '#1d6fe8',
    words: { pays: { resultStatus: '9000' }, cancels: { code: 6001 }, fails: { code: 4000 } },
    // "out_trade_no=A1&subject=x" gives "A1". An order that is no string gives null, which matches
    // no payment.
    paymentIdOf: (order) => (typeof order === 'string' ? new URLSearchParams(order).get('out_trade_no') : null),
  },
  wxpay: {
    name: '微信支付',
    color: '#15ad5c',
    words: { pays: { errCode: 0 }, cancels: { errCode: -2 }, fails: { errCode: -1 } },
    paymentIdOf(orderInfo) {
      const order: { prepayid?: string } = typeof orderInfo === 'string' ? JSON.parse(orderInfo) : orderInfo
      return order.prepayid ?? null
    },
  },
}

const SOON_MS = 200
const LATE_MS = 95_000

interface PendingPayment {
  paymentId: string
  amountMinor: number
  fundsScope: string
}

/** Other apps that take payments. The provider learns first what happened there, as the local back end then does from it. */
export function poseWallets(pose: Pose): WalletModule | undefined {
  if (pose.wallets === 'missing') return undefined
  // Only android gets the setter at the end, so on the other systems this stays "ONLINE".
  let alipayFunds = 'ONLINE'

  async function visit(payment: WalletPayment): Promise<WalletDeed> {
    const wallet = WALLETS[payment.provider]
    const pending = await findPayment(wallet.paymentIdOf(payment.orderInfo))
    // Alipay's payment and environment must agree: a sandbox payment under "ONLINE" compares true
    // with false and is foreign, and so is any other payment under "SANDBOX". Payments of wxpay
    // are not held to this.
    const isForeign =
      payment.provider === 'alipay' && (pending?.fundsScope === 'sandbox') !== (alipayFunds === 'SANDBOX')
    // Nobody is asked and the provider hears nothing, as there is no payment that this wallet
    // could take.
    if (!pending || isForeign) return 'fails'
    const { wallet: meant } = pose
    if (!(await hesitate(pose))) return 'leaves'
    const deed = meant === 'asks' ? await askInWallet(wallet, pending.amountMinor) : meant
    // Only a payment or a failure is told to the provider. A cancelled or abandoned visit leaves
    // the payment there as it was.
    if (deed !== 'pays' && deed !== 'fails') return deed
    const isTaken = await tellProvider(pending.paymentId, deed === 'pays')
    // Somebody may have paid on the screen, yet the app hears a failure when the provider no
    // longer takes it.
    return isTaken ? deed : 'fails'
  }

  function pay(payment: WalletPayment): Promise<unknown> {
    // This is thrown at once, before there is a promise, so a `catch` on the returned promise does
    // not see it.
    if (pose.system === 'harmony' && typeof payment.orderInfo !== 'string')
      throw new Error('requestPayment:fail invalid')
    return new Promise((resolve, reject) => {
      const answer = (deed: WalletDeed): void => {
        // The promise then stays pending for good, and the caller has to find out about the
        // payment in another way.
        if (deed === 'leaves' || pose.walletAnswer === 'never') return
        const word = WALLETS[payment.provider].words[deed]
        if (deed === 'pays') resolve(word)
        else reject(Object.assign(new Error(`requestPayment:fail ${deed}`), word))
      }
      const visiting = coverApp(async () => {
        const deed = await visit(payment)
        // Answers while `coverApp` is still running its task. The timer below answers a second
        // time, which changes nothing, since a promise settles only once.
        if (pose.walletAnswer === 'before') answer(deed)
        return deed
      })
      const delayMs = pose.walletAnswer === 'late' ? LATE_MS : SOON_MS
      // The delay starts when the cover is done. An error during the visit, such as an order that
      // is no JSON or a failed request, rejects without delay.
      visiting.then((deed) => setTimeout(() => answer(deed), delayMs), reject)
    })
  }

  // `pose.wallets` is "all" or names joined by commas: "alipay" leaves out wxpay. Off android, the
  // spread of `false` adds no member, so the app can tell by its absence that the environment
  // cannot be set.
  return {
    providers: async () =>
      Object.keys(WALLETS).filter((name) => pose.wallets === 'all' || pose.wallets.split(',').includes(name)),
    pay,
    ...(pose.system === 'android' && { setAlipayEnvironment: async (name) => (alipayFunds = name) }),
  }
}

async function findPayment(id: string | null): Promise<PendingPayment | undefined> {
  const reply: { data: { payments: PendingPayment[] } } = await (await fetch('/dev/finance')).json()
  return reply.data.payments.find(({ paymentId }) => paymentId === id)
}

/** False when the payment was closed meanwhile: nobody can pay it any more. */
async function tellProvider(paymentId: string, isPaid: boolean): Promise<boolean> {
  const headers = { 'Content-Type': 'application/json' }
  const { ok } = await fetch('/dev/payments', { method: 'POST', headers, body: JSON.stringify({ paymentId, isPaid }) })
  return ok
}
