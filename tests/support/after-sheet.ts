import type { Locator } from 'playwright-core'
import { DOUBLE_TAP_MS } from '@/lib/double-tap'

/** A tap at the place of a sheet that has just gone counts as the second of two on the sheet. */
export async function tapAfterSheet(button: Locator): Promise<void> {
  await button.waitFor()
  await button.page().waitForTimeout(DOUBLE_TAP_MS)
  await button.tap()
}
