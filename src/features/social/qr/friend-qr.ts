/*
 * Issues and redeems friend codes that work for one scan. Both calls check their input before
 * posting and turn thrown errors into a result with a message, so a caller looks at ok and needs
 * no catch of its own for the request. A reply is checked field by field before its grant or
 * acknowledgement is passed on.
 */
import { isObjectRecord } from '@/lib/object-record'
import { isFilled } from '@/lib/text-values'
import { serverNowMs } from '@/platform/clock'
import { postOrder } from '../post-order'
import { readSentRequest } from '../relations/friend-requests'
import type { FriendRequestAck } from '../relations/relationship-acks'
import { mapRelationshipError, relationshipFailure, type RelationshipResult } from '../relations/relationship-failure'

/** A code of the older kind, good for one scan. */
export interface FriendQrGrant {
  qrCapabilityId: string
  token: string
  expiresAt: string
}

/**
 * Strictly later: an expiry equal to now counts as over. Text that is no date parses to NaN, and
 * no comparison with NaN is true, so it is refused as well.
 */
const isLater = (instant: unknown, nowMs: number): instant is string =>
  typeof instant === 'string' && Date.parse(instant) > nowMs

/**
 * nowMs is taken once, from the server's clock unless given, and measures both the wished expiry
 * and the one in the reply.
 */
export async function issueFriendQr(
  expiresAt: string,
  nowMs = serverNowMs(),
): Promise<RelationshipResult<FriendQrGrant>> {
  if (!isLater(expiresAt, nowMs)) return relationshipFailure('expired', '二维码有效期必须晚于当前时间')
  try {
    return decodeFriendQrIssue(await postOrder('/api/v1/qr-capabilities', { expiresAt }), nowMs)
  } catch (error) {
    return mapRelationshipError(error, '二维码签发结果未知，请重试')
  }
}

function decodeFriendQrIssue(data: unknown, nowMs: number): RelationshipResult<FriendQrGrant> {
  // A reply that is no object becomes an empty one and ends at the first check, as a missing id.
  const { qrCapabilityId, token, expiresAt } = isObjectRecord(data) ? data : {}
  if (!isFilled(qrCapabilityId)) return relationshipFailure('unknown', 'qr_issue_missing_capability_id')
  if (!isFilled(token)) return relationshipFailure('unknown', 'qr_issue_missing_token')
  // The server's expiry is checked afresh, since it need not be the one asked for.
  if (!isLater(expiresAt, nowMs)) return relationshipFailure('unknown', 'qr_issue_invalid_expiry')
  return { ok: true, data: { qrCapabilityId, token, expiresAt } }
}

/** Uses up the code, and asks its owner to become friends. */
export async function consumeFriendQr(
  token: string,
): Promise<RelationshipResult<FriendRequestAck & { scannedUser?: unknown }>> {
  if (!token.trim()) return relationshipFailure('invalid', '二维码无效')
  try {
    const data = await postOrder('/api/v1/qr-capabilities/scan', { token })
    const ack = readSentRequest(data, '扫码申请结果状态未知')
    // A failed acknowledgement goes back as it is, and so does a good one whose reply names no
    // scanned user.
    if (!ack.ok || !isObjectRecord(data) || !('scannedUser' in data)) return ack
    // scannedUser is passed on unchecked with the type unknown; whoever uses it has to decode it.
    return { ok: true, data: { ...ack.data, scannedUser: data.scannedUser } }
  } catch (error) {
    return mapRelationshipError(error, '扫码结果未知，请重试')
  }
}
