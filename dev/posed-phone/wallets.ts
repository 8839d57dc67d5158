import type { WalletModule, WalletPayment } from '@/platform/shell'
import { coverApp } from './cover-app'
import type { Pose } from './pose'
import { askInWallet, type WalletDeed } from './wallet-screen'

/** What the other apps say, each in its own way. Leaving them without a decision brings no word. */
const WORDS: Record<WalletPayment['provider'], Record<Exclude<WalletDeed, 'leaves'>, object>> = {
  wxpay: { pays: { errCode: 0 }, cancels: { errCode: -2 }, fails: { errCode: -1 } },
  alipay: { pays: { resultStatus: '9000' }, cancels: { code: 6001 }, fails: { code: 4000 } },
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
  let alipayFunds = 'ONLINE'

  async function visit(payment: WalletPayment): Promise<WalletDeed> {
    const pending = await findPayment(paymentIdOf(payment))
    const isForeign =
      payment.provider === 'alipay' && (pending?.fundsScope === 'sandbox') !== (alipayFunds === 'SANDBOX')
    if (!pending || isForeign) return 'fails'
    const deed = pose.wallet === 'asks' ? await askInWallet(payment.provider, pending.amountMinor) : pose.wallet
    if (deed !== 'pays' && deed !== 'fails') return deed
    const isTaken = await tellProvider(pending.paymentId, deed === 'pays')
    return isTaken ? deed : 'fails'
  }

  function pay(payment: WalletPayment): Promise<unknown> {
    if (pose.system === 'harmony' && typeof payment.orderInfo !== 'string')
      throw new Error('requestPayment:fail invalid')
    return new Promise((resolve, reject) => {
      const answer = (deed: WalletDeed): void => {
        if (deed === 'leaves' || pose.walletAnswer === 'never') return
        const word = WORDS[payment.provider][deed]
        if (deed === 'pays') resolve(word)
        else reject(Object.assign(new Error(`requestPayment:fail ${deed}`), word))
      }
      const visiting = coverApp(async () => {
        const deed = await visit(payment)
        if (pose.walletAnswer === 'before') answer(deed)
        return deed
      })
      const delayMs = pose.walletAnswer === 'late' ? LATE_MS : SOON_MS
      visiting.then((deed) => setTimeout(() => answer(deed), delayMs), reject)
    })
  }

  return {
    providers: async () => ['alipay', 'wxpay'].filter((name) => pose.wallets === 'both' || pose.wallets === name),
    pay,
    ...(pose.system === 'android' && { setAlipayEnvironment: async (name) => (alipayFunds = name) }),
  }
}

function paymentIdOf({ provider, orderInfo }: WalletPayment): string | null {
  const isText = typeof orderInfo === 'string'
  if (provider === 'alipay') return isText ? new URLSearchParams(orderInfo).get('out_trade_no') : null
  const order: { prepayid?: string } = isText ? JSON.parse(orderInfo) : orderInfo
  return order.prepayid ?? null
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
