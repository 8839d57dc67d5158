/*
 * Keeps the list of devices signed in to the account and signs them out one at a time. Reading and
 * revoking share `state.revokingIds`: while it holds an id, neither a read nor a second revoke
 * starts. A read's answer counts only while its visit is current. A revoke's answer counts as long
 * as the session is the same, and losing the visit only suppresses the toast.
 */
import { reactive } from 'vue'
import { showToast } from '@/platform/messages'
import { getAccountState } from '../account-state'
import { accountFailure, type AccountFailure } from '../account-result'
import { usePageVisit } from '../page-visit'
import { captureSessionCurrency } from '../session-currency'
import { tellFailure } from '../tell-failure'
import { useSignedInPage } from '../use-signed-in-page'
import { listDeviceSessions, revokeDeviceSession, type DeviceSession } from './device-sessions'

/**
 * Copies of this are shallow, so the state starts with these very arrays. Later code assigns new
 * arrays instead of changing them in place, or the opening values would change too.
 */
const OPEN = { devices: [] as DeviceSession[], loading: true, error: '', revokingIds: [] as string[] }

export function useDeviceSessions() {
  const state = reactive({ ...OPEN })
  /** An answer that was asked for before may still hold them. */
  const signedOut = new Set<string>()
  // Turns true with the first successful read. From then on a read shows no loading, and a failed
  // one leaves the old list standing without an error.
  let isLoaded = false
  const visit = usePageVisit(() => {
    isLoaded = false
    Object.assign(state, OPEN)
  })
  const isAllowed = useSignedInPage(() => void read())

  async function read(): Promise<void> {
    // The answer might still hold the device that is just being signed out.
    if (state.revokingIds.length > 0) return
    const isCurrent = visit.begin()
    Object.assign(state, { loading: !isLoaded, error: '' })
    const result = await listDeviceSessions()
    if (!isCurrent()) return
    state.loading = false
    // A read begun before a revoke may answer after it: if b was signed out meanwhile, an answer
    // of a and b leaves only a.
    if (result.ok) state.devices = result.data.filter(({ sessionId }) => !signedOut.has(sessionId))
    else if (!isLoaded) state.error = result.message
    isLoaded ||= result.ok
  }

  async function revoke(sessionId: string): Promise<void> {
    if (state.revokingIds.length > 0 || !state.devices.some((device) => device.sessionId === sessionId)) return
    const isSameSession = captureSessionCurrency()
    const isSameVisit = visit.capture()
    state.revokingIds = [sessionId]
    // A refusal known on the phone takes the place of the request, so the service is asked only
    // when there is none.
    const revoking = refuseStranger(sessionId) ?? revokeDeviceSession(sessionId)
    const result = await tellFailure('登录设备', Promise.resolve(revoking))
    if (!isSameSession()) return
    state.revokingIds = []
    if (result.ok) {
      signedOut.add(sessionId)
      state.devices = state.devices.filter((device) => device.sessionId !== sessionId)
    }
    if (result.ok && isSameVisit()) showToast({ text: '已撤销' })
  }
  return { state, isAllowed, read, revoke }
}

/** What this phone knows of its own sign-ins needs no question to the service. */
function refuseStranger(sessionId: string): AccountFailure | undefined {
  const account = getAccountState()
  const check = account.revokeDeviceForAccount(account.getAccountId() ?? '', sessionId)
  if (check.ok || check.reasonCode === 'missing') return undefined
  return accountFailure(
    'form_failure',
    check.reasonCode === 'current' ? '不能撤销当前设备' : '无法操作其他账号的设备会话',
  )
}
