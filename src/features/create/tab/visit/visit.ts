import { shallowRef } from 'vue'
import { captureConsumerScope } from '@/api/service-runtime'
import { getAccountState } from '@/features/account/account-state'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { hasConsumerSession } from '@/features/account/session-guard'
import { readScenarioSelection } from '../../test-scenarios/scenario-selection'
import { createPageActivity } from './page-activity'

export type Visit = ReturnType<typeof createVisit>

export const readLoginUserId = (): string => getConsumerLoginIdentity()?.userId ?? ''

/** Who is here, and whether a late answer still concerns them. */
export function createVisit() {
  const activity = createPageActivity()
  const isSignedIn = shallowRef(hasConsumerSession())
  const userId = shallowRef(readLoginUserId())
  let chatsLeft = 0

  /** Names the session that something belongs to; nothing while nobody is signed in. */
  function sessionKey(): string | undefined {
    const account = getAccountState()
    const accountId = account.getAccountId()
    if (!accountId || !hasConsumerSession()) return undefined
    const generations = [account.getSessionGeneration(), captureConsumerScope().generation]
    return JSON.stringify([accountId, ...generations, readLoginUserId(), readScenarioSelection()])
  }

  return {
    activity,
    isSignedIn,
    /** Empty while nobody is signed in. */
    userId,
    sessionKey,
    /**
     * Call it before waiting for anything. The result tells whether the page is still in front, for the same person and in
     * the same chat. Every late answer of the create tab asks it.
     */
    captureVisit(): () => boolean {
      const moment = (): string => JSON.stringify([activity.epoch, chatsLeft, sessionKey()])
      const before = moment()
      return () => activity.active && moment() === before
    },
    leaveChat: (): void => void (chatsLeft += 1),
  }
}
