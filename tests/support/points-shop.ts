import type { Page } from 'playwright-core'
import { DOUBLE_TAP_MS } from '@/lib/double-tap'

/** Buys points where they are sold, with the wallet or the store that the phone is posed with. */
export async function buyPoints(page: Page, points: string): Promise<void> {
  const named = (name: string | RegExp) => page.getByRole('button', { name })
  await page.getByRole('radio', { name: `${points} 积分` }).tap()
  await named(/^(确认支付|通过 App Store 购买) ?¥/).tap()
  // The page may also tell of an earlier purchase that its points have arrived.
  const arrived = page.getByText('积分已到账', { exact: true })
  const byWallet = page.getByRole('dialog', { name: '选择支付方式' }).getByRole('button', { name: '确认支付' })
  await byWallet.or(arrived).first().waitFor()
  if (await byWallet.isVisible()) {
    // A tap right after the sheet has come counts as the second of two on the button below it.
    await page.waitForTimeout(DOUBLE_TAP_MS)
    await byWallet.tap()
  }
  await arrived.waitFor()
}
