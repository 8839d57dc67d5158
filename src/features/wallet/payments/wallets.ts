import type { WalletPayment } from '@/platform/shell'
import { isObjectRecord } from '@/lib/object-record'
import {
  isWechatOrderInfo,
  requestAlipayAppPayment,
  requestWechatAppPayment,
  type AlipayPaymentAnswer,
} from './wallet-hand-off'

export type WalletProvider = 'alipay' | 'wechat'

/**
 * What a wallet has said, which proves nothing. "busy": another payment is open. "unavailable": this phone can't open it for
 * these funds.
 */
export type WalletWord = 'maybe-paid' | 'unpaid' | 'given-up' | 'busy' | 'unavailable'

/** A payment as the server has prepared it for one wallet. */
export interface PreparedPayment {
  fundsScope: unknown
  open(): Promise<WalletWord>
}

type Wire = Readonly<Record<string, unknown>>

interface Wallet {
  label: string
  /** In a sentence about what it pays for. */
  brand: string
  /** Paying with it. */
  payment: string
  icon: string
  /** What the phone calls its app. */
  app: WalletPayment['provider']
  /** The server may offer it with test funds, under a mode of their own. */
  hasTestFunds?: true
  /** Null when the server's `clientAction` isn't a whole one for this wallet. */
  prepare(clientAction: Wire): PreparedPayment | null
  /** Those that differ from the usual ones of `refusalsOf`. */
  refusals?: Partial<Refusals>
}

/** Why nothing was paid. All but `app` are about points. */
interface Refusals {
  /** They can't be bought with it on this system. */
  client: string
  /** The phone lacks its app. */
  app: string
  /** The buyer has left before the server was asked. */
  left: string
  /** The server has prepared nothing. Without a text, the order says how it stands. */
  unprepared?: string
  /** The server has prepared real funds where test funds were shown, or the other way round. */
  otherFunds: string
}

const UNCONFIRMED = '支付信息暂未确认，请查询订单状态。'

/** All wallets that can pay, in the order in which the server describes them. */
export const WALLETS: Readonly<Record<WalletProvider, Wallet>> = {
  alipay: {
    label: '支付宝',
    brand: '支付宝',
    payment: '支付宝支付',
    icon: '/static/payment/alipay.svg',
    app: 'alipay',
    hasTestFunds: true,
    prepare({ type, orderString, fundsScope }) {
      if (type !== 'alipay_app' || typeof orderString !== 'string' || !orderString.trim()) return null
      const environment = fundsScope === 'sandbox' ? 'sandbox' : 'production'
      const open = async (): Promise<WalletWord> => alipayWord(await requestAlipayAppPayment(orderString, environment))
      return { fundsScope, open }
    },
  },
  wechat: {
    label: '微信支付',
    brand: '微信',
    payment: '微信支付',
    icon: '/static/payment/wechat.svg',
    app: 'wxpay',
    prepare({ type, orderInfo, fundsScope }) {
      if (type !== 'wechat_app' || !isWechatOrderInfo(orderInfo)) return null
      const open = async (): Promise<WalletWord> => {
        const { resultCode } = await requestWechatAppPayment(orderInfo)
        return ['', '0'].includes(resultCode) ? 'maybe-paid' : 'unpaid'
      }
      return { fundsScope, open }
    },
    refusals: {
      client: '当前客户端暂不支持微信支付，未扣款、未发放积分。',
      app: '当前安装包暂不支持微信支付。',
      left: '页面已离开；订单可在记录中继续核验，未确认前不会重复扣款。',
      unprepared: UNCONFIRMED,
      otherFunds: UNCONFIRMED,
    },
  },
}

function alipayWord({ resultStatus, blockedReason }: AlipayPaymentAnswer): WalletWord {
  if (blockedReason) return blockedReason === 'payment-in-progress' ? 'busy' : 'unavailable'
  if (resultStatus === '6001') return 'given-up'
  return resultStatus === '4000' ? 'unpaid' : 'maybe-paid'
}

export const WALLET_PROVIDERS = Object.keys(WALLETS) as WalletProvider[]
export const isWalletProvider = (value: unknown): value is WalletProvider =>
  typeof value === 'string' && Object.hasOwn(WALLETS, value)

export function refusalsOf(provider: WalletProvider): Refusals {
  const { payment, refusals } = WALLETS[provider]
  return {
    client: `当前暂不支持${payment}。`,
    app: `当前暂不支持${payment}。`,
    left: '页面已离开，请在订单记录中核验支付状态。',
    otherFunds: '订单支付环境与当前页面不一致，未唤起付款；请核验订单。',
    ...refusals,
  }
}

/** Reads what the server has prepared for a wallet; null when it can't be used there. */
export const readPreparedPayment = (provider: WalletProvider, clientAction: unknown): PreparedPayment | null =>
  isObjectRecord(clientAction) ? WALLETS[provider].prepare(clientAction) : null
