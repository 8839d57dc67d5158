/** The web build writes down who has invited before anything is loaded, until the server has answered: the address tells it once. */
export const REFERRAL_TAP = 'lumo.referral.tap'

export interface ReferralTap {
  code: string
  clickedAt: number
}
