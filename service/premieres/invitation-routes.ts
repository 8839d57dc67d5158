/*
 * Lets an author invite people to a premiere and lets those who are signed in accept. The author
 * fetches the words of the invitation and a token; a guest's page can have the token checked
 * first, and then `join` takes a seat with it. Assists and reservations both run through `join`,
 * so the address that was called makes no difference to the result.
 */
import type { SupportLink } from '@/features/launch/apply/my-premieres'
import type { PremiereSignature } from '@/features/launch/apply/premiere-application-api'
import { premiereTimeParts } from '@/lib/date-time'
import type { Person } from '../people'
import { Refusal, success } from '../replies'
import { signedIn, type Call, type Routes } from '../router'
import { isoTime, requireEvening, supporterCountOf, type Evening } from './evening'
import { signatureOf } from './participants'
import { takeSeatAt } from './support'

const P = '/api/v1/premieres/:premiereId'

/**
 * Looks for the evening first: one that does not exist answers 404, and somebody else's answers
 * 403.
 */
function requireOwn(call: Call & { account: Person }): Evening {
  const evening = requireEvening(call)
  if (evening.ownerId !== call.account.userId) throw new Refusal(403, 'forbidden')
  return evening
}

/**
 * China keeps UTC+8 all year, so a fixed shift is enough to find the day there.
 */
const SHANGHAI_MS = 8 * 3_600_000

/** As people write it: "6月21日 周日 20:00", or without words "06-21 20:00". */
function tellTime(ms: number, hasWords: boolean): string {
  // The month and day come as text. The short form keeps them as they are, while the long one
  // passes them through `Number`, which turns "06" into 6.
  const { month, day, hour, minute } = premiereTimeParts(isoTime(ms)) ?? { month: '', day: '', hour: '', minute: '' }
  if (!hasWords) return `${month}-${day} ${hour}:${minute}`
  // Shifting the time and then reading the UTC day gives the weekday in Shanghai, wherever the
  // server runs. Saturday 17:00 UTC becomes Sunday 01:00, day 0, which is the first character.
  const weekday = '日一二三四五六'.charAt(new Date(ms + SHANGHAI_MS).getUTCDay())
  return `${Number(month)}月${Number(day)}日 周${weekday} ${hour}:${minute}`
}

function describeLink(evening: Evening, { name }: Person): SupportLink {
  const { premiereId, title, startsAtMs, drama, gathering } = evening
  // An evening that takes place in any case asks for no supporters, and its deadline is its start.
  const { threshold, deadlineAtMs } = gathering ?? { threshold: 0, deadlineAtMs: startsAtMs }
  return {
    premiereId,
    inviterName: name,
    dramaTitle: title,
    goldenQuote: drama.subtitle,
    slotLabel: tellTime(startsAtMs, true),
    deadlineAt: tellTime(deadlineAtMs, false),
    expiresAt: isoTime(startsAtMs),
    threshold,
    assistCount: supporterCountOf(evening),
  }
}

/** An invitation counts until the evening begins. */
function issueSignature({ premiereId, ...evening }: Evening): PremiereSignature {
  // The token follows from the premiere's id, so nothing is stored and asking again gives the same
  // invitation.
  const token = signatureOf({ premiereId })
  return {
    signatureId: `${premiereId}-1`,
    token,
    premiereId,
    purpose: 'participate',
    expiresAt: isoTime(evening.startsAtMs),
  }
}

/** Somebody who is signed in, with an invitation or without. */
function join(call: Call & { account: Person }) {
  const evening = requireEvening(call)
  const { signatureToken } = call.body
  // No token at all is fine, but one that is sent has to fit this premiere, even if the account
  // could have joined without it.
  if (signatureToken !== undefined && signatureToken !== signatureOf(evening)) {
    throw new Refusal(403, 'capability_invalid', '邀请链接无效')
  }
  // `ticketId` and `isKnown` are taken out because they go back under other names; the rest is
  // passed on as it is.
  const { ticketId, isKnown, ...counts } = takeSeatAt(evening, call.account.userId)
  return {
    premiereId: evening.premiereId,
    participantId: call.account.userId,
    deduplicated: isKnown,
    ...counts,
    reservationId: `reservation-${ticketId}`,
  }
}

/** How friends are found for a premiere, and how they answer. Without an account they do so in `participants`. */
export const invitationRoutes: Routes = {
  [`GET ${P}/support-link`]: signedIn((call) => success(describeLink(requireOwn(call), call.account))),
  [`POST ${P}/signatures`]: signedIn((call) => success(issueSignature(requireOwn(call)))),

  [`POST ${P}/signatures/verify`]: (call) => {
    const evening = requireEvening(call)
    const { premiereId, startsAtMs } = evening
    // A bad invitation is an answer here and not a refusal. Token and purpose are judged before
    // the time, so `capability_expired` is told only of an invitation that really belongs to this
    // premiere.
    const isOurs = call.body.token === signatureOf(evening) && call.body.purpose === 'participate'
    const valid = isOurs && Date.now() < startsAtMs
    const reasonCode = valid ? 'valid' : isOurs ? 'capability_expired' : 'capability_invalid'
    return success({
      valid,
      reasonCode,
      premiereId,
      purpose: 'participate',
      participantId: null,
      expiresAt: isoTime(startsAtMs),
    })
  },

  [`POST ${P}/assists`]: signedIn((call) => success(join(call))),
  [`POST ${P}/reservations`]: signedIn((call) => success(join(call))),
}
