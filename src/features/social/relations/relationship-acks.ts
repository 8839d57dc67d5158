/*
 * Turns replies of unknown shape into acknowledgements. A reply without a filled id or with an
 * unfit state becomes an 'unknown' failure, because the server may have acted all the same. The
 * message of such a failure is a code and not text for the user.
 */
import { isObjectRecord } from '@/lib/object-record'
import { isFilled } from '@/lib/text-values'
import { relationshipFailure, type RelationshipResult } from './relationship-failure'

const REQUEST_STATES = ['pending', 'accepted', 'rejected'] as const
type RequestState = (typeof REQUEST_STATES)[number]

export interface FriendRequestAck {
  requestId: string
  state: RequestState
  serverConfirmed: true
}

export interface FollowAck {
  relationshipId: string
  state: 'following'
  serverConfirmed: true
}

const isRequestState = (value: unknown): value is RequestState => REQUEST_STATES.some((state) => state === value)
const unconfirmed = (code: string) => relationshipFailure('unknown', code)

/** Only a reply that says what has become of the request confirms it. */
export function decodeFriendRequestAck(data: unknown, expected?: RequestState): RelationshipResult<FriendRequestAck> {
  // Anything that isn't a record is read as an empty one, so null or a string fails at the check
  // of the id.
  const { requestId, state } = isObjectRecord(data) ? data : {}
  if (!isFilled(requestId)) return unconfirmed('friend_request_ack_missing_requestId')
  if (!isRequestState(state)) return unconfirmed('friend_request_ack_invalid_state')
  // Without `expected` any of the three states passes, and the caller has to tell them apart.
  if (expected && state !== expected) return unconfirmed('friend_request_ack_unexpected_state')
  return { ok: true, data: { requestId, state, serverConfirmed: true } }
}

export function decodeFollowAck(data: unknown): RelationshipResult<FollowAck> {
  const { relationshipId, state } = isObjectRecord(data) ? data : {}
  if (!isFilled(relationshipId)) return unconfirmed('follow_ack_missing_relationshipId')
  if (state !== 'following') return unconfirmed('follow_ack_unexpected_state')
  return { ok: true, data: { relationshipId, state, serverConfirmed: true } }
}
