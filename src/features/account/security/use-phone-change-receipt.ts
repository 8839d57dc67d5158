import { shallowRef } from 'vue'
import { onBackRequest, onUnload, relaunchPage, usePage } from '@/platform/page-host'
import { useSignedInPage } from '../use-signed-in-page'
import { phoneChangeReceipts, type PhoneChangeReceipt } from './receipts'

/** The last step to a new number: it is done. */
export function usePhoneChangeReceipt() {
  const key = usePage().options.receiptKey?.trim() ?? ''
  const receipt = shallowRef<PhoneChangeReceipt | null>(null)
  const isAllowed = useSignedInPage(() => (receipt.value ??= phoneChangeReceipts.take(key)))
  onUnload(phoneChangeReceipts.clear)

  const done = (): void => void relaunchPage('/pages/me/account-security')
  // The page below is the first step, which leads nowhere now.
  onBackRequest(() => {
    setTimeout(done)
    return true
  })
  return { receipt, isAllowed, done }
}
