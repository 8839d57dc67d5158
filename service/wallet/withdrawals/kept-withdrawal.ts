import type { FundsScope } from '../payments'

export interface WithdrawalWish {
  clientRequestId: string
  expectedFundsScope: string
  amountMinor: number
  destinationType: 'wechat' | 'alipay'
}

/** A creator's wish to have what they earned, also one that was refused: a repetition hears the same. */
export interface KeptWithdrawal extends WithdrawalWish {
  withdrawalId: string
  ownerId: string
  fundsScope: FundsScope
  createdAtMs: number
  /** Why it was never taken on. */
  refusal?: 'insufficient_available' | 'invalid_amount' | 'risk_rejected' | 'validation_error'
  /** A sample stays as it is. */
  fate?: 'created' | 'risk_review' | 'frozen' | 'submitted' | 'reconciling' | 'succeeded' | 'failed' | 'cancelled'
  riskReasonCode?: string
}
