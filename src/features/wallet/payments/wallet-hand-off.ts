import * as v from 'valibot'
import { filled } from '@/lib/decode'
import { fieldsOf } from '@/lib/object-record'
import type { WalletPayment } from '@/platform/shell'
import { payInWallet, paymentRuntime, setAlipayEnvironment } from '@/platform/wallet-apps'
import { awaitPaymentCallback, isPaymentOpen } from './payment-wait'

const wechatSchema = v.object({
  appid: filled,
  partnerid: filled,
  prepayid: filled,
  package: filled,
  noncestr: filled,
  timestamp: filled,
  sign: filled,
})
export type WechatOrderInfo = Readonly<v.InferOutput<typeof wechatSchema>>
export const isWechatOrderInfo = (value: unknown): value is WechatOrderInfo =>
  !Array.isArray(value) && v.is(wechatSchema, value)

/** Points are sold by iOS itself; other things may be paid in a wallet there, too. */
export function isWalletPaymentClient(purpose?: 'production-service'): boolean {
  const runtime = paymentRuntime()
  return runtime === 'ios' ? purpose === 'production-service' : runtime !== 'unsupported'
}

const codeText = (...values: unknown[]): string => {
  const code = values.find((value) => typeof value === 'string' || typeof value === 'number')
  return code === undefined ? '' : String(code)
}

/**
 * Opens a wallet's app and reads what it says, whether it was paid in or not: undefined when it says nothing. `busy` is the answer
 * while another payment is open.
 */
export async function openWalletApp<Word>(
  { provider, orderInfo }: WalletPayment,
  busy: Word,
  read: (answer: unknown) => Word,
): Promise<Word> {
  if (isPaymentOpen()) return busy
  const isTextNeeded = paymentRuntime() === 'harmony' && typeof orderInfo !== 'string'
  return awaitPaymentCallback(read(undefined), (settle) => {
    const answered = (answer: unknown): void => settle(read(answer))
    payInWallet({ provider, orderInfo: isTextNeeded ? JSON.stringify(orderInfo) : orderInfo }).then(answered, answered)
  })
}

export interface WechatPaymentAnswer {
  /** "0" is WeChat's word for paid; '' when it has said nothing. */
  resultCode: string
}

export async function requestWechatAppPayment(orderInfo: WechatOrderInfo): Promise<WechatPaymentAnswer> {
  if (paymentRuntime() === 'unsupported') return { resultCode: 'UNSUPPORTED_RUNTIME' }
  return openWalletApp({ provider: 'wxpay', orderInfo }, { resultCode: 'PAYMENT_IN_PROGRESS' }, (answer) => {
    const { errCode, resultCode } = fieldsOf(answer)
    return { resultCode: codeText(answer, errCode, resultCode) }
  })
}

export type AlipayEnvironment = 'sandbox' | 'production'
export interface AlipayPaymentAnswer {
  /** "6001": given up by the user; "4000": failed; '' when Alipay has said nothing. */
  resultStatus: string
  blockedReason?: 'payment-in-progress' | 'environment-unavailable'
}

/** Alipay is one for the whole process: while it still owes an answer, it can't change its funds. */
let openCalls = 0
let lastEnvironment: AlipayEnvironment | undefined

export async function requestAlipayAppPayment(
  orderString: string,
  environment: AlipayEnvironment,
): Promise<AlipayPaymentAnswer> {
  const isHeldUp = (): boolean => isPaymentOpen() || (openCalls > 0 && lastEnvironment !== environment)
  if (isHeldUp()) return { resultStatus: '', blockedReason: 'payment-in-progress' }
  if (!(await setAlipayEnvironment(environment))) {
    return { resultStatus: '', blockedReason: 'environment-unavailable' }
  }
  // Another page may have opened a wallet meanwhile.
  if (isHeldUp()) return { resultStatus: '', blockedReason: 'payment-in-progress' }
  return awaitPaymentCallback<AlipayPaymentAnswer>({ resultStatus: '' }, (settle) => {
    lastEnvironment = environment
    openCalls += 1
    const answered = (...values: unknown[]): void => {
      openCalls -= 1
      settle({ resultStatus: codeText(...values) })
    }
    const paying = startAlipay(orderString)
    paying.then(
      (answer) => answered(fieldsOf(answer).resultStatus),
      (error: unknown) => {
        const { resultStatus, errCode, code } = fieldsOf(error)
        answered(resultStatus, errCode, code)
      },
    )
  })
}

async function startAlipay(orderInfo: string): Promise<unknown> {
  return payInWallet({ provider: 'alipay', orderInfo })
}
