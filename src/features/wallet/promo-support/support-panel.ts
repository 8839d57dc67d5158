import { shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { promoSupportErrorText } from './promo-support-calls'

/** What somebody has opened beside a promo video. Each opening has a record of its own. */
export interface PromoSupportPanel {
  readonly kind: 'want' | 'sponsor'
  readonly releaseId: string
  readonly title: string
  readonly accountId: string
}

/** The one open panel, in which one thing happens at a time. */
export function createSupportPanel(activeReleaseId: () => string | null) {
  const panel = shallowRef<PromoSupportPanel | null>(null)
  const isHidden = shallowRef(false)
  const busy = shallowRef(false)
  const error = shallowRef('')

  /** Still the same panel, person and video. */
  const isCurrent = (one: PromoSupportPanel): boolean =>
    panel.value === one && getAccountState().getAccountId() === one.accountId && activeReleaseId() === one.releaseId

  function show(next: PromoSupportPanel | null, hidden = false): void {
    panel.value = next
    isHidden.value = hidden
    busy.value = false
    error.value = ''
  }

  /** Work that outlives its panel goes on unseen. `failureText` is what to say when it fails. */
  async function run(
    one: PromoSupportPanel | null,
    work: (one: PromoSupportPanel) => Promise<void>,
    failureText: () => string,
  ): Promise<void> {
    if (!one || !isCurrent(one) || busy.value) return
    busy.value = true
    error.value = ''
    try {
      await work(one)
    } catch (failure) {
      if (isCurrent(one)) error.value = promoSupportErrorText(failure, failureText())
    } finally {
      if (panel.value === one) busy.value = false
    }
  }

  return { panel, isHidden, busy, error, isCurrent, show, run }
}

export type SupportPanel = ReturnType<typeof createSupportPanel>

/** What is remembered for a person and a video. */
export const pairOf = ({ accountId, releaseId }: PromoSupportPanel): string => JSON.stringify([accountId, releaseId])
