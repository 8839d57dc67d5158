/*
 * Pins down which slots and bookings are decoded and which are refused as null. Each row changes a
 * small base object, so the change alone explains the outcome.
 */
import { expect, it } from 'vitest'
import { decodePremiereLockSnapshot, decodePremiereSlotOffer } from './premiere-booking'

/**
 * A slot that can be applied for, apart from its `capacity`: as text it isn't a number, so it
 * reads as 0 without spoiling the slot.
 */
const slot = {
  slotId: 'slot-1',
  applicationEligible: true,
  applicationBlockedReason: null,
  capacity: '9',
  startsAt: '2026-07-25T20:00+08:00',
}

it.each([
  [{}, expect.objectContaining({ label: '2026-07-25 20:00', capacity: 0 })],
  [{ deadlineAt: 'soon', deadlineHours: 3 }, expect.objectContaining({ deadlineHours: 3 })],
  [{ applicationEligible: 'true' }, null],
  [{ applicationBlockedReason: undefined }, null],
  [{ startsAt: 'soon' }, null],
])('offers a slot with %j as %j', (changes, offer) => {
  const decoded = decodePremiereSlotOffer({ ...slot, ...changes })
  expect(decoded).toEqual(offer)
  // Holds for each row: a refused slot has no deadline, and the unreadable 'soon' is dropped while
  // `deadlineHours` stays.
  expect(decoded?.deadlineAt).toBeUndefined()
})

// A missing `reservationCount` reads as null, but a given null or -1 refuses the whole booking.
// The empty row fails for want of a threshold.
it.each([
  [
    { threshold: 60 },
    expect.objectContaining({ threshold: 60, reservationCount: null, state: 'unknown', locked: false }),
  ],
  [{ ruleSnapshot: { assistThreshold: 60 }, slotId: 's' }, expect.objectContaining({ threshold: 60, slotLabel: 's' })],
  [
    { threshold: 60, reservationCount: 0, state: 'draft', locked: true },
    expect.objectContaining({ reservationCount: 0, state: 'draft' }),
  ],
  [{ threshold: 60, reservationCount: null }, null],
  [{ threshold: 60, reservationCount: -1 }, null],
  [{}, null],
])('reads a booking with %j as %j', (changes, booking) => {
  const decoded = decodePremiereLockSnapshot({ premiereId: 'rain-1', ...changes })
  expect(decoded).toEqual(booking)
})
