/*
 * Checks that ticket-bound calls settle with a failure of their own, and no request leaves the
 * consumer client, when the ticket id is absent or empty.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { launchFacade } from './launch-facade'

afterEach(() => void vi.restoreAllMocks())

it('asks nothing about a ticket that somebody does not have', async () => {
  const request = vi.spyOn(getConsumerApiClient(), 'request')
  const [rain, key] = [{ premiereId: 'rain' }, { idempotencyKey: 'once' }]
  expect(await launchFacade.fetchPremiereTicket(rain)).toMatchObject({ kind: 'no_ticket' })
  // An empty id still passes the `in` check, so the ticket read itself answers 'invalid'.
  expect(await launchFacade.fetchPremiereTicket({ ...rain, ticketId: '' })).toMatchObject({ kind: 'invalid' })
  expect(await launchFacade.requestPremiereCheckIn({ ...rain, ...key })).toMatchObject({ kind: 'failed' })
  expect(await launchFacade.requestPremiereSeat({ ...rain, ...key })).toMatchObject({ kind: 'failed' })
  expect(request).not.toHaveBeenCalled()
})
