/*
 * Finds the premieres that belong to an author, fills in earlier ones as samples, and decides
 * whether a drama may have another. Samples are added on the first look at an owner, so every way
 * to the list goes through that step. Eligibility and bookings are worked out from the evenings at
 * the current time and are not stored. A booking is the description that the routes send out.
 */
import { addSampleChats } from '../../creation/sample-chats'
import { creationOf } from '../../creation/creation-world'
import { dramasOf } from '../../creation/dramas/dramas'
import { dramaAssetIdOf, statusOf, type FinishedDrama } from '../../creation/dramas/finished-drama'
import { findSamplePerson } from '../../people'
import type { World } from '../../world'
import {
  beginEvening,
  eveningsOf,
  isoTime,
  placeAt,
  reservationCountOf,
  supporterCountOf,
  type Evening,
} from '../evening'
import { issueTicket } from '../tickets'
import { deskOf } from './desk'
import { eveningAt } from './slots'

const HOUR_MS = 3_600_000

/** What somebody's earlier premieres have come to, for one drama after the other. */
const SAMPLES: { day: number; deadlineHours: number; supporters: number; isCalledOff?: true }[] = [
  { day: 3, deadlineHours: 24, supporters: 48 },
  { day: 2, deadlineHours: 24, supporters: 63 },
  { day: 1, deadlineHours: 48, supporters: 21 },
  { day: -8, deadlineHours: 24, supporters: 72 },
  { day: 5, deadlineHours: 24, supporters: 9, isCalledOff: true },
]

/**
 * The slot id matches none that slotsOf makes up, so samples do not use up places that are on
 * offer.
 */
const APPLICATION = {
  slotId: 'slot-of-a-sample',
  words: { opening: '谢谢你们今晚来。', curtain: '谢谢每一个看到最后的人。' },
  sampleAssetId: null,
}

/** Dramas that others see have had a premiere, or will have one. */
function addSamples(world: World, ownerId: string): void {
  const { ownersWithSamples } = deskOf(world)
  if (ownersWithSamples.has(ownerId)) return
  // Marked before the evenings begin, so later calls return at the check above. Without the mark,
  // each listing would begin the same premieres again.
  ownersWithSamples.add(ownerId)
  const published = ownDramas(world, ownerId).filter(({ isOnline }) => isOnline)
  for (const [index, { work: drama }] of published.entries()) {
    // The samples repeat in turn: the sixth published drama gets the first one again. The index
    // stays within the list, and the check below is there for the type.
    const sample = SAMPLES[index % SAMPLES.length]
    if (!sample) continue
    // Eight in the evening in Shanghai, counted in days from today. Asked on 24 December, the
    // first sample starts on the 27th, was applied for on the 23rd and gathers supporters until
    // the 26th.
    const startsAtMs = eveningAt(Date.now(), sample.day, 20)
    const evening = beginEvening(world, {
      premiereId: `premiere-${drama.releaseId}`,
      drama,
      startsAtMs,
      kind: 'items',
      speechKind: 'short',
      pace: 1,
      firstTicketState: 'none',
      application: { ...APPLICATION, appliedAtMs: startsAtMs - 96 * HOUR_MS },
      gathering: {
        threshold: 60,
        deadlineAtMs: startsAtMs - sample.deadlineHours * HOUR_MS,
        ...(sample.isCalledOff && { isCalledOff: true as const }),
      },
    })
    // Each guest has an id of their own, so that 48 supporters are 48 people. Against the
    // threshold of 60, the samples with 63 and 72 have enough, those with 48, 21 and 9 do not.
    for (let guest = 1; guest <= sample.supporters; guest += 1)
      issueTicket(evening, `guest-${guest}`, 'issued', 'assist')
  }
}

const ownDramas = (world: World, ownerId: string): FinishedDrama[] =>
  dramasOf(creationOf(world, addSampleChats), ownerId)

/**
 * Evenings without a gathering were simply begun and are left out, even if the owner matches.
 */
export function ownPremieresOf(world: World, ownerId: string): Evening[] {
  addSamples(world, ownerId)
  return [...eveningsOf(world).values()].filter((evening) => evening.ownerId === ownerId && evening.gathering)
}

/**
 * A premiere in one of these states blocks another for the same drama; one that was cancelled does
 * not.
 */
const ACTIVE: readonly string[] = ['booking', 'scheduled', 'live']

export type EligibilityState = 'eligible' | 'drama_not_eligible' | 'release_mode_locked' | 'drama_premiere_active'

/** Who has a seat at whose premieres, by their names at sign-in. */
const GUESTS: readonly { guest: string; host: string }[] = [{ guest: 'linwan', host: 'suye' }]

/** Brings what somebody finds at their first visit: premieres of their own dramas, and of friends who have invited them. */
export function bringPremieresTo(world: World, userId: string): void {
  addSamples(world, userId)
  for (const { guest, host } of GUESTS) {
    if (findSamplePerson(guest)?.userId !== userId) continue
    // Looking up the host's premieres also adds the host's samples, so it does not matter which of
    // the two comes first.
    const evenings = ownPremieresOf(world, findSamplePerson(host)?.userId ?? '')
    const coming = evenings.filter((evening) => placeAt(evening, Date.now()).state === 'scheduled')
    for (const evening of coming) issueTicket(evening, userId, 'issued', 'reservation')
  }
}

/** Whether a drama may have a premiere now. */
export function eligibilityOf(world: World, drama: FinishedDrama): EligibilityState {
  // Evenings and dramas are matched by release id.
  const isActive = ownPremieresOf(world, drama.ownerId).some(
    (evening) =>
      evening.drama.releaseId === drama.work.releaseId && ACTIVE.includes(placeAt(evening, Date.now()).state),
  )
  // Answered before the status of the drama is read, so an active premiere is the reason given
  // even if a release date is set as well.
  if (isActive) return 'drama_premiere_active'
  const status = statusOf(drama)
  if (status === 'scheduled') return 'release_mode_locked'
  // Being published already is no obstacle; every status not named here makes the drama
  // ineligible.
  return status === 'approved' || status === 'published' ? 'eligible' : 'drama_not_eligible'
}

export const eligibleDramasOf = (world: World, ownerId: string): FinishedDrama[] =>
  ownDramas(world, ownerId).filter((drama) => eligibilityOf(world, drama) === 'eligible')

/** How far a premiere is with gathering its supporters. An evening that was simply begun needs none. */
export function describeBooking(evening: Evening) {
  const { premiereId, drama, title, ownerId, startsAtMs, tickets, gathering, application } = evening
  const { state } = placeAt(evening, Date.now())
  // Without a gathering the threshold is 0 and the deadline is the start, so such an evening
  // counts as locked from the beginning.
  const { threshold, deadlineAtMs } = gathering ?? { threshold: 0, deadlineAtMs: startsAtMs }
  const [startsAt, deadlineAt, assistCount] = [isoTime(startsAtMs), isoTime(deadlineAtMs), supporterCountOf(evening)]
  // The revision grows with the tickets: none give 1, 48 give 49. A reason for cancelling is given
  // only in the cancelled state, and being called off goes before a missed threshold.
  return {
    premiereId,
    dramaId: dramaAssetIdOf(drama),
    releaseId: drama.releaseId,
    dramaTitle: title,
    state,
    slotLabel: startsAt,
    deadlineAt,
    assistCount,
    ruleSnapshot: { assistThreshold: threshold },
    cancelReason: state === 'cancelled' ? (gathering?.isCalledOff ? 'author' : 'assist_threshold_unmet') : null,
    reservationCount: reservationCountOf(evening),
    applicantId: ownerId,
    startsAt,
    deadline: deadlineAt,
    threshold,
    slotId: application?.slotId ?? '',
    revision: 1 + tickets.size,
    locked: assistCount >= threshold,
  }
}
