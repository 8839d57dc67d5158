import { failureFacts, isWorthRetrying } from '@/api/api-client-error'
import { getConsumerApiClient, getConsumerSession } from '@/api/consumer-auth'
import { captureConsumerScope } from '@/api/service-runtime'
import { decode } from '@/lib/decode'
import { showToast } from '@/platform/messages'
import { isWrongPin } from './minor-mode-credential'
import { minorModeReplySchema, type MinorModeReply } from './minor-mode-decode'
import { minorMode } from './minor-mode-state'
import { applyMinorModeStatus } from './minor-mode-status'

export type MinorModeChange =
  | { action: 'enable'; pin: string; confirmation: string }
  | { action: 'disable' | 'continue'; pin: string }

const TOASTS = { enable: '未成年人模式已开启', disable: '未成年人模式已关闭', continue: '' }

interface PendingChange {
  subject: string
  action: MinorModeChange['action']
  round: number | undefined
  origin: string
}

/** A change whose answer was lost. The next attempt looks first whether it took effect. */
let unsettled: PendingChange | undefined

const { state } = minorMode

/** Resolves once the change is certain. Fails with the server's error when the PIN is wrong or the change was refused. */
export async function manageMinorMode(change: MinorModeChange): Promise<void> {
  const isCurrent = captureAccount()
  const attempt: PendingChange = {
    subject: state.subject,
    action: change.action,
    round: state.status?.roundStartedAtMs,
    origin: captureConsumerScope().origin,
  }
  if (isSameChange(unsettled, attempt)) {
    const { round } = unsettled
    const status = await readFresh(isCurrent)
    unsettled = undefined
    if (await isConfirmed(change, status, round, isCurrent)) return announce(change)
  }
  try {
    const reply = await send(change)
    if (!isCurrent()) throw new Error('minor_mode_session_changed')
    unsettled = undefined
    state.epoch += 1
    applyMinorModeStatus(reply, state.subject)
  } catch (error) {
    if (!isCurrent() || hasServerDecided(error)) throw error
    unsettled = attempt
    const status = await readFresh(isCurrent)
    unsettled = undefined
    if (!(await isConfirmed(change, status, attempt.round, isCurrent))) throw error
  }
  announce(change)
}

function announce({ action }: MinorModeChange): void {
  if (TOASTS[action]) showToast({ text: TOASTS[action] })
}

function isSameChange(one: PendingChange | undefined, other: PendingChange): one is PendingChange {
  return one?.subject === other.subject && one.action === other.action && one.origin === other.origin
}

async function send(change: MinorModeChange): Promise<MinorModeReply> {
  const { action, ...secrets } = change
  const isEnabling = action === 'enable'
  const body = JSON.stringify(isEnabling ? secrets : change)
  const path = `/api/v1/minor-mode/${isEnabling ? 'enable' : 'manage'}`
  const { data } = await getConsumerApiClient().request(path, { method: 'POST', body })
  if (data === undefined || data === null) throw new Error('missing_minor_mode_status')
  return decode(minorModeReplySchema, data)
}

/**
 * After a 409 the change may have been made. When the session can't be renewed the error may carry the 200 of that renewal:
 * the change itself was refused with a 401.
 */
const hasServerDecided = (error: unknown): boolean => !isWorthRetrying(error) && failureFacts(error).status !== 409

async function readFresh(isCurrent: () => boolean): Promise<MinorModeReply> {
  const { data } = await getConsumerApiClient().request('/api/v1/minor-mode')
  if (!isCurrent() || !data) throw new Error('minor_mode_status_unknown')
  const reply = decode(minorModeReplySchema, data)
  applyMinorModeStatus(reply, state.subject)
  return reply
}

async function isConfirmed(
  change: MinorModeChange,
  status: MinorModeReply,
  round: number | undefined,
  isCurrent: () => boolean,
): Promise<boolean> {
  if (change.action === 'disable') return !status.enabled
  if (!status.enabled) return false
  if (change.action === 'continue') return round !== undefined && status.roundStartedAtMs > round
  return isPinAccepted(change.pin, isCurrent)
}

/** Minor mode is on, but is it on with this PIN? Fails where another phone has switched it on with its own. */
async function isPinAccepted(pin: string, isCurrent: () => boolean): Promise<boolean> {
  const body = JSON.stringify({ action: 'verify', pin })
  try {
    await getConsumerApiClient().request('/api/v1/minor-mode/manage', { method: 'POST', body })
    return isCurrent()
  } catch (error) {
    if (isWrongPin(error)) throw error
    return false
  }
}

function captureAccount(): () => boolean {
  const lease = getConsumerSession().captureSession()
  const scope = captureConsumerScope()
  const { subject } = state
  return () => lease.isCurrent() && captureConsumerScope() === scope && state.subject === subject
}
