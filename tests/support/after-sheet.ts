import type { Locator } from 'playwright-core'
import { DOUBLE_TAP_MS } from '@/lib/double-tap'

/** A tap where a sheet has just gone, or where another button was tapped, counts as the second of two. */
export async function tapAfterSheet(button: Locator, within?: { timeout: number }): Promise<void> {
  await button.waitFor(within)
  await button.page().waitForTimeout(DOUBLE_TAP_MS)
  await button.tap()
}
