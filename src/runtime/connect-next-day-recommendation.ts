import { accountConnections } from '@/features/account/account-connections'
import { flushNextDayOutbox, rememberNextDayOwner } from '@/features/create/stories/next-day-recommendation'
import { neighbours } from './neighbours'

/** People who sign in, or are signed in when the app starts, may get a suggestion on the next day. */
export function connectNextDayRecommendation(): void {
  neighbours.nextDayRecommendation = {
    onSession: flushNextDayOutbox,
    rememberOwner: async () => rememberNextDayOwner(),
  }
  accountConnections.nextDayRecommendation = async () => {
    await flushNextDayOutbox()
    rememberNextDayOwner()
  }
}
