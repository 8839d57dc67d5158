import { fetchAppleCatalog } from './apple-catalog'
import { captureBuyer } from './buyer'
import { settleAppleTransactions } from './settle-purchases'

/** Credits what was approved or paid while the app was closed. The purchase page tells of it; nothing is told here. */
export async function settlePendingApplePurchases(): Promise<void> {
  try {
    await settleAppleTransactions(await fetchAppleCatalog(captureBuyer()))
  } catch {
    // The next start tries it again.
  }
}
