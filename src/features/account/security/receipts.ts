import { getAccountState } from '../account-state'
import { createReceiptSlot } from '../receipt-slot'
import { readSessionOwner } from '../session-currency'
import type { PasswordResetReceipt } from '../sign-in-decode'

/** Whoever has a new password is signed out by it, so the receipt belongs to nobody. */
export const passwordResetReceipts = createReceiptSlot<PasswordResetReceipt>({ prefix: 'password-reset-' })

export interface PhoneChangeReceipt {
  maskedPhone: string
}

export const phoneChangeReceipts = createReceiptSlot<PhoneChangeReceipt>({
  prefix: 'phone-change-',
  readOwner: () => (readSessionOwner() && getAccountState().getAccountId()) || '',
})
