/*
 * Joins a purchase and its page: the state becomes one computed value for drawing, and the presses
 * become one set of ways out.
 */
import { computed, type Ref } from 'vue'
import { openPage } from '@/platform/page-host'
import type { PointPackage } from '../point-packages'
import { hasPointsCenterBelow, leavePointsBuy, openPointsOutcome } from '../points-pages'

/**
 * The computed reads these fields again whenever they change, so offers has to be a reactive
 * object and not a snapshot.
 */
interface Purchase {
  offers: {
    readonly packages: readonly PointPackage[]
    readonly selectedId: string
    /** The failed order that is bought again. */
    readonly retry: { readonly order: { readonly orderId: string } | null } | null
  }
  isLocked: Readonly<Ref<boolean>>
  select(id: string): void
  submit(): void
}

/** What the purchase page shows, and where it leads, for wallets and for the phone's own store. */
export function usePurchasePage({ offers, isLocked, select, submit }: Purchase, isPaying: () => boolean) {
  // Read once during setup, so it doesn't follow later changes of the page stack.
  const showCenterShortcut = !hasPointsCenterBelow()
  return {
    offered: computed(() => ({
      packages: offers.packages,
      selectedId: offers.selectedId,
      selectionLocked: isLocked.value,
      inspectRetryAvailable: Boolean(offers.retry?.order) && !isPaying(),
      showCenterShortcut,
    })),
    ways: {
      back: leavePointsBuy,
      select,
      submit,
      openCenter: () => openPage('/pages/me/points-center'),
      // Reads the order at the press, because a reload may have cleared it since the button was
      // drawn.
      inspectRetry(): void {
        const orderId = offers.retry?.order?.orderId
        if (orderId) void openPointsOutcome({ orderId }, true)
      },
    },
  }
}
