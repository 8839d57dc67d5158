import { isObjectRecord } from '@/lib/object-record'
import { failureFacts } from './api-client-error'
import type { ConsumerLaneClients } from './consumer-lane-clients'
import type { ApiResponse, RequestClient } from './request-client'

const CLOSURE_PATH = '/api/v1/account-closure'
const TOKEN_HEADER = 'x-account-closure-recovery'
const PENDING_STATES: readonly unknown[] = ['cooling_off', 'executing', 'blocked', 'completed']

/** Asks whether the account behind a refresh token is being closed. */
export async function hasPendingClosure(client: RequestClient, refreshToken: string): Promise<boolean> {
  try {
    const headers = { [TOKEN_HEADER]: refreshToken }
    const { data } = await client.request(CLOSURE_PATH, { auth: 'anonymous', headers })
    return isObjectRecord(data) && typeof data.closureId === 'string' && PENDING_STATES.includes(data.state)
  } catch (error) {
    const status = failureFacts(error).status
    if (status === 401 || status === 404) return false
    throw error
  }
}

/**
 * While an account is being closed nobody is signed in, but the stored token still proves whose closure it is: with it
 * the owner can follow the closure and call it off.
 */
export function createClosureRecovery(lanes: ConsumerLaneClients, forgetUser: () => Promise<void>) {
  let isActive = false
  return {
    isPending: (): boolean => isActive && !lanes.session.getAccessToken(),
    setActive(active: boolean): void {
      isActive = active
    },
    async request(path: string, body?: string): Promise<ApiResponse> {
      const refreshToken = lanes.session.getRefreshToken() || (await lanes.readStoredRefreshToken())
      return lanes.client.request(path, {
        auth: 'anonymous',
        method: body === undefined ? 'GET' : 'POST',
        headers: refreshToken ? { [TOKEN_HEADER]: refreshToken } : undefined,
        body,
      })
    },
    async enter(): Promise<void> {
      isActive = true
      lanes.session.clearSession({ notify: false })
      await forgetUser()
    },
    async leave(): Promise<void> {
      isActive = false
      lanes.session.clearSession({ notify: false })
      await lanes.clearPersisted()
    },
  }
}
