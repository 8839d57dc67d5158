import { h, type VNode } from 'vue'
import type { EndedPurchase } from '@/features/wallet/payments/ended-purchase'
import EndNotice from '@/features/wallet/payments/EndNotice.vue'

/** For pages of which nothing else is drawn. */
export const drawEnd = (ended: EndedPurchase | null): VNode | null => ended && h(EndNotice, { ended })
