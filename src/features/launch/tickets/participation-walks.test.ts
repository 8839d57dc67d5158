// @vitest-environment node
import { expect, it, vi } from 'vitest'
import { ApiClientError } from '@/api/api-client-error'
import type { ApiRequestOptions } from '@/api/request-types'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { findEvening } from '../../../../service/premieres/evening'
import { premiereTools } from '../../../../service/premieres/evening-tools'
import { participantRoutes, signatureOf } from '../../../../service/premieres/participants'
import { createRouter } from '../../../../service/router'
import { createWorld } from '../../../../service/world'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { createOtpChallengeMachine } from './otp-challenge-machine'
import { createParticipantClient } from './participant-client'
import { createParticipantIdCache } from './participant-ids'
import { createParticipationReceipts } from './participation-receipts'
import { createParticipationRunner } from './participation-runner'

/**
 * The real participant routes run in this process, so client and server rules are tested against
 * each other without a network.
 */
const route = createRouter({ ...participantRoutes, ...premiereTools })

/** A friend's phone, whose calls get lost on the way there or on the way back. */
async function openInvitation(chance: ReturnType<typeof createChance>) {
  const world = createWorld()
  vi.spyOn(world, 'announce').mockReturnValue()
  // Turns the client's path and options into a `Request` and gives it to the router; the host only
  // serves to make the URL complete.
  const send = (path: string, init: ApiRequestOptions) =>
    route(
      new Request(`http://localhost${path}`, { method: init.method, headers: init.headers, body: init.body }),
      world,
    )
  // Starts with no tickets, so that each ticket found at the end comes from the walk itself.
  const order = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: '{"tickets":"none","inSeconds":600}',
  }
  const { data } = (await (await send('/dev/premieres', order)).json()) as { data: { premiereId: string } }
  const evening = findEvening(world, data.premiereId)
  if (!evening) throw new Error('no evening')

  const client = createParticipantClient({
    async request(path, options = {}) {
      // Lost on the way there: the server has seen nothing, and a second try is the first one for
      // it.
      if (chance.isIn(0.2)) throw new ApiClientError('network_error', 'lost')
      const response = await send(path, options)
      // Lost on the way back: the server has already acted, but the phone cannot know. This is the
      // case that needs the repeated idempotency key.
      if (chance.isIn(0.2)) throw new ApiClientError('timeout', 'lost')
      const reply = (await response.json()) as { data: unknown; error?: { code: string } }
      const { status, headers } = response
      if (reply.error) {
        // Status, server code and headers are passed on, because `failureOf` needs the headers
        // before it will tell the server's code.
        throw new ApiClientError('unknown_error', '', {
          status,
          serverCode: reply.error.code,
          responseHeaders: headers,
        })
      }
      return { data: reply.data, status, headers, requestId: 'request-1' }
    },
  })
  const machine = createOtpChallengeMachine(evening.premiereId)
  const receipts = createParticipationReceipts()
  // The client's methods are passed detached, and the key cache lives as long as the runner, so
  // tries within one walk share their keys.
  const runner = createParticipationRunner({
    machine,
    receipts,
    runner: createLatestRequestRunner(),
    ids: createParticipantIdCache(),
    requestParticipantOtp: client.requestParticipantOtp,
    verifyParticipantOtp: client.verifyParticipantOtp,
    participate: client.participate,
  })
  const invitation = {
    premiereId: evening.premiereId,
    signatureToken: signatureOf(evening),
    phoneE164: '+8613900020003',
    reminderChannel: 'push',
  }
  return { world, evening, machine, receipts, runner, invitation }
}

it.each(seedsOr([3, 14, 15, 92, 65]))(
  'gives a friend one seat for one SMS, whatever gets lost (seed %i)',
  async (seed) => {
    const { world, evening, machine, receipts, runner, invitation } = await openInvitation(createChance(seed))
    // In these phases a press asks for a code; in the others it calls `verify`. `cooldown` is
    // among them, so the walk presses again without waiting.
    const PHONE_STEPS = ['idle', 'error', 'expired', 'cooldown']
    let ticketId = ''
    // The limit of 60 presses ends a walk that gets stuck, and the expectations below then fail.
    for (let press = 0; press < 60 && !ticketId; press += 1) {
      if (PHONE_STEPS.includes(machine.state().phase)) await runner.request(invitation)
      else {
        // Reads the newest code from the server's own memory in place of an SMS. Once the machine
        // is `ready`, the runner ignores the code and only participates again.
        const result = await runner.verify([...world.challenges.values()].at(-1)?.code ?? '')
        if (result.ok) ticketId = result.data.ticketId
      }
    }
    const { premiereId } = evening
    // Compares the whole list, so a second ticket from a repeated participation would fail as well
    // as a missing one.
    expect([...evening.tickets.values()].map((ticket) => ticket.ticketId)).toEqual([ticketId])
    // A request for a code may be repeated after its answer got lost, yet it must not leave a
    // second challenge.
    expect(world.challenges.size).toBe(1)
    expect(receipts.consume({ premiereId, ticketId })?.ticketId).toBe(ticketId)
    // The first `consume` emptied the receipt, so the same key finds nothing now.
    expect(receipts.consume({ premiereId, ticketId })).toBeNull()
  },
)
