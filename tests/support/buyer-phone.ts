import { vi } from 'vitest'
import { notifyPaymentForeground } from '@/features/wallet/payments/payment-wait'
import { messages } from '@/platform/messages/message-state'
import type { WalletModule } from '@/platform/shell'
import { storage } from '@/platform/storage'
import { poseAppStore } from '../../dev/posed-phone/app-store'
import { returnToApp } from '../../dev/posed-phone/cover-app'
import { poseFromQuery, type Pose } from '../../dev/posed-phone/pose'
import { describeSystem } from '../../dev/posed-phone/system'
import { poseWallets } from '../../dev/posed-phone/wallets'
import type { FaultOrder } from '../../service/fault-orders'
import { findSamplePerson } from '../../service/people'
import { openCreationPhone } from './creation-phone'
import { closePageSetups } from './page-setup'

interface BookedOrder {
  orderId: string
  ownerId: string
  state: string
}
interface BookedPayment {
  paymentId: string
  payableType: string
  payableId: string
  state: string
  captured: boolean
}
export interface Books {
  /** Of points. */
  orders: BookedOrder[]
  productions: BookedOrder[]
  payments: BookedPayment[]
}

/** Samples have names for ids. */
const isSample = ({ payableId }: BookedPayment): boolean => !/^[\da-f]{8}-/.test(payableId)

/** What was noted of a purchase of points can't be read any more. */
export function spoilOrderNote(): void {
  const key = storage.keys().find((name) => name.startsWith('lumo.points.order'))
  if (key) storage.set(key, 'spoiled')
}

/** A phone with wallets, in the hands of somebody who buys. It has a local back end of its own. Close it. */
export async function openBuyerPhone(as = 'chenmo') {
  const phone = await openCreationPhone('buttons', as)
  const pose: Pose = Object.assign(poseFromQuery(new URLSearchParams('phone=android')), { wallet: 'pays' })
  const wallets = poseWallets(pose)
  // Alipay is one for all tests, so a phone that is put away leaves nobody waiting for it.
  let putAway = (): void => undefined
  const isPutAway = new Promise<void>((resolve) => (putAway = resolve))
  const pay: WalletModule['pay'] = (payment) => Promise.race([wallets?.pay(payment), isPutAway])
  Object.assign(window.tavloShell?.modules ?? {}, {
    system: { read: () => describeSystem(pose) },
    wallets: { ...wallets, pay },
    appStore: poseAppStore(pose),
  })
  const tellPayments = (): void => notifyPaymentForeground(!document.hidden)
  document.addEventListener('visibilitychange', tellPayments)
  function close(): void {
    putAway()
    returnToApp()
    document.removeEventListener('visibilitychange', tellPayments)
    phone.close()
    vi.unstubAllGlobals()
  }
  return {
    ...phone,
    /** What the wallets do may change at any time. */
    pose,
    fail: (fault: FaultOrder) => phone.call('/dev/faults', fault),
    /** What the server holds of its first owner. The app may know less. */
    async readBooks(): Promise<Books> {
      const books = (await phone.call('/dev/finance')) as unknown as Books
      const isOwn = ({ ownerId }: BookedOrder): boolean => ownerId === findSamplePerson(as)?.userId
      const [orders, productions] = [books.orders.filter(isOwn), books.productions.filter(isOwn)]
      const ids = [...orders, ...productions].map(({ orderId }) => orderId)
      const payments = books.payments.filter(({ payableId }) => ids.includes(payableId))
      return { orders, productions, payments }
    },
    /** Everybody's payments for one kind of order, without those of the samples. */
    async readPaymentsFor(payableType: 'sponsorship' | 'promotion_order'): Promise<BookedPayment[]> {
      const { payments } = (await phone.call('/dev/finance')) as unknown as Books
      return payments.filter((payment) => payment.payableType === payableType && !isSample(payment))
    },
    readPoints: async () => Number((await phone.call('/api/v1/points/balance')).availableMinor),
    close,
    /** For tests on a posed clock: their pages are closed, and what is under way ends before the next one begins. */
    async finish(): Promise<void> {
      closePageSetups()
      messages.setDrawn(false)
      await vi.advanceTimersByTimeAsync(100_000)
      close()
      vi.restoreAllMocks()
      vi.useRealTimers()
    },
  }
}
