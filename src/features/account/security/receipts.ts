import { getAccountState } from '../account-state'
import { createReceiptSlot } from '../receipt-slot'
import { readSessionOwner } from '../session-currency'
import type { PasswordResetReceipt } from '../sign-in-decode'

/** A new password ends its owner's session, so the receipt belongs to nobody. */
export const passwordResetReceipts = createReceiptSlot<PasswordResetReceipt>({ prefix: 'password-reset-' })

export interface PhoneChangeReceipt {
  maskedPhone: string
}

export const phoneChangeReceipts = createReceiptSlot<PhoneChangeReceipt>({
  prefix: 'phone-change-',
  readOwner: () => (readSessionOwner() && getAccountState().getAccountId()) || '',
})
