import { vi } from 'vitest'
import type { Pose } from '../../dev/posed-phone/pose'
import type { Chance } from './chance'

type Stay = Pick<Pose, 'walletLooks' | 'walletSeconds'>

const LOOK_MS = 5000

/** Buyers look back into the app once or twice before they pay, or need minutes. */
export function linger(pose: Stay, chance: Chance): void {
  pose.walletLooks = chance.pick([0, 0, 1, 2]) ?? 0
  pose.walletSeconds = chance.pick([0, 3, 60, 200]) ?? 0
}

/** In the next wallet anything may happen, at any time. Now and then it isn't on the phone. */
export function visitAnyhow(pose: Pose, chance: Chance): void {
  pose.wallets = chance.pick(['all', 'all', 'all', 'all', 'alipay', 'none']) ?? 'all'
  pose.wallet = chance.pick(['pays', 'pays', 'cancels', 'fails', 'leaves']) ?? 'pays'
  pose.walletAnswer = chance.pick(['after', 'before', 'late', 'never'] as const) ?? 'after'
  linger(pose, chance)
}

/** How long somebody who stays so is away, with their looks at the app. */
export const stayMs = ({ walletLooks, walletSeconds }: Stay): number => walletSeconds * 1000 + walletLooks * LOOK_MS

/** Nobody presses anything in an app that another one covers. */
export async function awaitBuyer(): Promise<void> {
  while (document.hidden) await vi.advanceTimersByTimeAsync(1000)
}
