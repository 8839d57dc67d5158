import { ref } from 'vue'
import { tellFailure } from '@/features/account/tell-failure'
import { decodeOrNull } from '@/lib/decode'
import { serverNowMs } from '@/platform/clock'
import { createCastInvitation } from '../invitations'
import { castInvitationReceiptSchema, type CastInvitationReceipt } from '../records'

const INVITATION_LIFE_MS = 7 * 24 * 3_600_000
export const UNCONFIRMED_INVITATION = '邀请创建结果尚未确认，请先核对本视频的邀请记录，避免重复创建。'

const REFUSED_INVITATION = '邀请创建失败，请核对视频状态后重试。'

export interface InvitationOrder {
  assetId: string
  roleId: string
  roleName: string
  /** Without one, anybody who holds the link may accept. */
  friendId?: string
}

export type InvitationCreation =
  | { ok: true; receipt: CastInvitationReceipt }
  /** "unconfirmed" and "incomplete": it may exist. "dropped": nobody waits for it any more. */
  | { ok: false; reason: 'busy' | 'dropped' | 'unconfirmed' | 'incomplete' | 'refused'; message: string }

const failed = (reason: 'busy' | 'dropped' | 'unconfirmed' | 'incomplete' | 'refused', message = '') =>
  ({ ok: false, reason, message }) as const

/** Null when the server hasn't said that there is such an invitation. */
function receiptOf(
  answer: Awaited<ReturnType<typeof createCastInvitation>>,
  assetId: string,
): CastInvitationReceipt | null {
  const receipt = answer.ok ? decodeOrNull(castInvitationReceiptSchema, answer.data) : null
  return receipt?.assetId === assetId ? receipt : null
}

/** Makes one invitation at a time, and none a second time: what exists is given again, what may exist isn't repeated. */
export function createInvitationGuard() {
  const sending = ref(false)
  const receipts = new Map<string, CastInvitationReceipt>()
  const unconfirmed = new Set<string>()
  let generation = 0

  async function create({ assetId, roleId, roleName, friendId }: InvitationOrder): Promise<InvitationCreation> {
    if (sending.value) return failed('busy')
    const key = JSON.stringify([assetId, roleId, friendId ?? ''])
    const known = receipts.get(key)
    if (known && Date.parse(known.expiresAt) > serverNowMs()) return { ok: true, receipt: known }
    if (unconfirmed.has(key)) return failed('unconfirmed', UNCONFIRMED_INVITATION)
    const own = generation
    sending.value = true
    const expiresAt = new Date(serverNowMs() + INVITATION_LIFE_MS).toISOString()
    const creating = createCastInvitation({ assetId, roleId, subjectUserId: friendId, expiresAt })
    const problem = creating.then((answer) => {
      if (!answer.ok && !answer.outcomeUnknown) return REFUSED_INVITATION
      return receiptOf(answer, assetId) ? null : UNCONFIRMED_INVITATION
    })
    await tellFailure(`「${roleName}」的参演邀请`, problem, () => own === generation)
    const result = await creating
    if (own !== generation) return failed('dropped')
    sending.value = false
    if (!result.ok && !result.outcomeUnknown) return failed('refused', result.message)
    const receipt = receiptOf(result, assetId)
    if (!receipt) {
      unconfirmed.add(key)
      return failed(result.ok ? 'incomplete' : 'unconfirmed', UNCONFIRMED_INVITATION)
    }
    receipts.set(key, receipt)
    return { ok: true, receipt }
  }

  return {
    sending,
    create,
    /** For another account: nothing of this one is remembered. */
    reset(): void {
      generation += 1
      sending.value = false
      receipts.clear()
      unconfirmed.clear()
    },
  }
}
