/*
 * Runs rooms for watching together: a host opens a party and makes invites, others get in by a
 * capability or by a message that carries one, and members send commands. Parties live in
 * world.parties, and each keeps a growing list of events that clients read on from the last
 * sequence they have. The routes are wrapped in inTime, so arrivals set up by planArrival take
 * effect before a party is read.
 */
import { randomUUID } from 'node:crypto'
import { requireWork } from '../../catalogue/works'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import type { World } from '../../world'
import { inTime, planAct } from '../plans'
import { requireThread } from '../messages/threads'
import type { KeptParty, KeptPartyEvent } from './kept-party'

/**
 * Capability ids stay out of the reply, since whoever holds one can join. The number of events
 * serves as the last sequence because addEvent counts up from 1 without gaps.
 */
const describe = ({ memberIds: _members, events, capabilityIds: _ids, commands: _commands, ...party }: KeptParty) => ({
  ...party,
  lastSequence: events.length,
})

function requireParty(world: World, userId: string, partyId = ''): KeptParty {
  const party = world.parties.get(partyId)
  if (!party) throw new Refusal(404, 'party_not_found')
  if (!party.memberIds.has(userId)) throw new Refusal(403, 'member_required')
  return party
}

function addEvent(party: KeptParty, kind: KeptPartyEvent['kind'], payload: KeptPartyEvent['payload']): KeptPartyEvent {
  // The event with sequence n sits at index n - 1. The events route slices by sequence and depends
  // on this.
  const event = { eventId: randomUUID(), sequence: party.events.length + 1, kind, payload }
  party.events.push(event)
  return event
}

function setReady(party: KeptParty, userId: string): KeptPartyEvent {
  // The set counts a member who is ready twice only once. At least two must be ready: a host alone
  // has 1 of 2 and waits, and in a party of three, two ready members still wait for the third.
  const readyMemberIds = [...new Set([...party.readyMemberIds, userId])]
  const readyState = readyMemberIds.length >= Math.max(2, party.memberIds.size) ? 'countdown' : 'waiting'
  Object.assign(party, { readyMemberIds, readyState })
  return addEvent(party, 'ready', { readyMemberIds, readyState })
}

/** Friends who are not here by themselves come after a while, and are ready soon. */
export function planArrival(world: World, capabilityId: string | null, friendId: string): void {
  const party = [...world.parties.values()].find(({ capabilityIds }) => capabilityIds.has(capabilityId ?? ''))
  if (!party) return
  // Both plans may be due at the same look. They run in the order they are added here, so the
  // friend is a member before being counted as ready.
  planAct(world, friendId, 4000, () => void party.memberIds.add(friendId))
  planAct(world, friendId, 7000, () => void setReady(party, friendId))
}

export const partyRoutes: Routes = {
  'POST /api/v1/watch-parties': inTime(({ world, account, body }) => {
    const { releaseId } = requireWork(world, String(body.releaseId))
    const party: KeptParty = {
      partyId: `party-${randomUUID()}`,
      releaseId,
      hostId: account.userId,
      state: 'open',
      position: 0,
      playbackState: 'paused',
      readyMemberIds: [],
      readyState: 'waiting',
      events: [],
      commands: new Map(),
      memberIds: new Set([account.userId]),
      capabilityIds: new Set(),
    }
    world.parties.set(party.partyId, party)
    return success(describe(party))
  }),

  'GET /api/v1/watch-parties/:id': inTime(({ world, account, params }) =>
    success(describe(requireParty(world, account.userId, params.id))),
  ),

  'POST /api/v1/watch-parties/:id/join': inTime(({ world, account, params, body }) => {
    const party = world.parties.get(params.id ?? '')
    if (!party) throw new Refusal(404, 'party_not_found')
    // Joining does not use up the capability, so one invite can let in several people, and joining
    // twice changes nothing.
    if (!party.capabilityIds.has(String(body.capability))) throw new Refusal(403, 'permission_denied')
    party.memberIds.add(account.userId)
    return success(describe(party))
  }),

  'POST /api/v1/watch-parties/:id/invites': inTime(({ world, account, params }) => {
    const party = requireParty(world, account.userId, params.id)
    if (party.hostId !== account.userId) throw new Refusal(403, 'host_required')
    const capabilityId = `invite-${randomUUID()}`
    party.capabilityIds.add(capabilityId)
    return success({ capabilityId, expiresAt: null })
  }),

  'GET /api/v1/watch-parties/:id/events': inTime(({ world, account, params, url }) => {
    const { events } = requireParty(world, account.userId, params.id)
    const after = Number(url.searchParams.get('afterSequence')) || 0
    // After sequence 3 with a limit of 2 this is slice(3, 5), the events 4 and 5. A limit that is
    // missing, 0 or no number becomes 100.
    return success({ items: events.slice(after, after + (Number(url.searchParams.get('limit')) || 100)) })
  }),

  /** A number that was used for something else is stale, like one that is too low. */
  'POST /api/v1/watch-parties/:id/commands': inTime(({ world, account, params, body }) => {
    const party = requireParty(world, account.userId, params.id)
    const { clientSequence, kind, text } = body
    const content = JSON.stringify([kind, text])
    // Client numbers count per member, so two members may both use 7. Sending 7 again with the
    // same kind and text gives back the first event and adds none; 7 with another text is refused
    // with 409.
    const key = `${account.userId} ${Number(clientSequence)}`
    const known = party.commands.get(key)
    if (known && known.content !== content) throw new Refusal(409, 'client_sequence_stale')
    // A known command needs no check of its kind, as the same content has passed it before.
    if (!known && kind !== 'ready' && kind !== 'chat') throw new Refusal(400, 'invalid_command')
    const event =
      known?.event ??
      (kind === 'ready' ? setReady(party, account.userId) : addEvent(party, 'chat', { text, senderId: account.userId }))
    party.commands.set(key, { content, event })
    const { eventId, sequence } = event
    return success({ eventId, sequence, kind })
  }),

  'POST /api/v1/messages/:id/watch-party-invite/redeem': inTime(({ world, account, params }) => {
    const messageId = decodeURIComponent(params.id ?? '')
    // The thread's id is all that stands before the last colon, so a thread id may hold colons
    // itself. Access to the thread is settled before the message is read.
    const thread = requireThread(world, account.userId, messageId.slice(0, messageId.lastIndexOf(':')))
    const message = thread.messages.find((one) => one.messageId === messageId)
    // The caller names only the message; the capability is taken from it.
    const party = [...world.parties.values()].find(({ capabilityIds }) =>
      capabilityIds.has(message?.inviteCapabilityId ?? ''),
    )
    if (!party) throw new Refusal(404, 'party_expired')
    party.memberIds.add(account.userId)
    return success(describe(party))
  }),
}
