import { usePageWays } from '@/platform/page-host'
import { getAccountState } from '../account-state'
import type { PasswordResetReceipt } from '../sign-in-decode'
import { passwordResetReceipts } from './receipts'

/** Leads from the page that has set a new password to the one that says so. The new password has ended all sessions. */
export function usePasswordReceipt(): (receipt: PasswordResetReceipt) => Promise<void> {
  const ways = usePageWays()
  return async (receipt) => {
    const receiptKey = passwordResetReceipts.issue(receipt)
    await ways.replace('/pages/me/password-success', { receiptKey })
    getAccountState().expire()
  }
}
