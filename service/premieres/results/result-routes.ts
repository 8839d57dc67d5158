/*
 * Serves what remains of an evening once it has ended: poster data, the poster's picture, the
 * author's report and receipts for shared posters. Each request first passes the check that the
 * evening is over, and then the answer is computed from the evening's tickets and events. Nothing
 * is written back, so poster and report agree because they use the same helpers for guests, gifts
 * and publication.
 */
import {
  posterAssetPath,
  type postEventPosterSchema,
  type postEventReportSchema,
  type posterShareReceiptSchema,
} from '@/features/launch/post-event/post-event-records'
import { premiereTimeParts } from '@/lib/date-time'
import { readStill } from '../../films/films'
import { Refusal, success, type Reply } from '../../replies'
import { signedIn, type Call, type Routes } from '../../router'
import { findSession } from '../../sessions'
import { isoTime, placeAt, requireEvening, ticketsOfGuests, type Evening } from '../evening'
import { ticketOf, zoneOf } from '../tickets'
import { drawPoster } from './draw-poster'

const P = '/api/v1/premieres/:premiereId'

/** Both are there as soon as the evening is over. */
function requirePastEvening(call: Call): Evening {
  const evening = requireEvening(call)
  // Answers 404 while the evening is still to come, running or cancelled, since only "ended"
  // passes.
  if (placeAt(evening, Date.now()).state !== 'ended') throw new Refusal(404, 'not_found', '首映礼还没有结束')
  return evening
}

function describePublication(evening: Evening) {
  const { premiereId, programRevision: revision } = evening
  // The end of the evening is the moment of publishing, so it doesn't depend on when somebody
  // asks.
  const publishAt = isoTime(placeAt(evening, Date.now()).endsAtMs)
  const publicationState = 'published' as const
  return {
    premiereId,
    revision,
    publishAt,
    publicationId: `${premiereId}-publication`,
    publicationState,
    serverConfirmed: true as const,
  }
}

const giftCountOf = ({ events }: Evening): number => events.filter(({ kind }) => kind === 'premiere.flower').length

/**
 * A ticket that is still "issued" was never used to check in, so its holder doesn't count as a
 * guest.
 */
const guestsOf = (evening: Evening) => ticketsOfGuests(evening).filter(({ state }) => state !== 'issued')

function topDanmakuOf({ events }: Evening): string[] {
  const texts = events.flatMap(({ kind, payload }) => {
    // The payload's shape depends on the kind of event, so the content is checked before it is
    // used as text.
    const { content } = payload as { content?: unknown }
    return kind === 'premiere.danmaku' && typeof content === 'string' ? [content] : []
  })
  // A repeated text keeps the place of its first appearance: a, b, a, c gives a, b, c. Of the five
  // texts left here, the poster's picture draws the first three.
  return [...new Set(texts)].slice(-5)
}

function dateOf({ startsAtMs }: Evening): string {
  const { month, day, hour, minute } = premiereTimeParts(isoTime(startsAtMs)) ?? {}
  // The time zone is named because the server's own could give another day: 17:00 UTC on a
  // Thursday is already Friday in Shanghai. Number() takes the leading zero off month and day.
  const weekday = new Intl.DateTimeFormat('zh-CN', { weekday: 'short', timeZone: 'Asia/Shanghai' }).format(startsAtMs)
  return `${Number(month)}月${Number(day)}日 ${weekday} ${hour}:${minute}`
}

function roleOf(evening: Evening, { world, request }: Call): 'guest' | 'viewer' | 'creator' {
  const userId = findSession(world, request)?.userId
  // The poster is open to callers without a session, and they are guests too.
  if (!userId) return 'guest'
  // Asked before the ticket, because authors can hold a ticket to their own evening and would
  // otherwise become viewers.
  if (userId === evening.ownerId) return 'creator'
  return ticketOf(evening, { userId }) ? 'viewer' : 'guest'
}

function describePoster(call: Call): Reply<typeof postEventPosterSchema> {
  const evening = requirePastEvening(call)
  const { premiereId, programRevision, title } = evening
  // The revision is part of the media id, so a changed programme gets a new one.
  return {
    ...describePublication(evening),
    mediaId: `${premiereId}-poster-${programRevision}`,
    assetUrl: posterAssetPath(premiereId),
    recipientRole: roleOf(evening, call),
    dramaTitle: title,
    premiereDate: dateOf(evening),
    topDanmaku: topDanmakuOf(evening),
    audienceCount: guestsOf(evening).length,
    giftCount: giftCountOf(evening),
  }
}

function answerPosterPicture(call: Call): Response {
  const evening = requirePastEvening(call)
  // A still that can't be found gives empty data, and the poster is drawn without its picture
  // instead of failing.
  const still = Buffer.from(readStill(evening.drama.cover) ?? []).toString('base64')
  const poster = drawPoster(`data:image/jpeg;base64,${still}`, {
    title: evening.title,
    author: call.world.accounts.get(evening.ownerId)?.name ?? '主创',
    date: dateOf(evening),
    danmaku: topDanmakuOf(evening),
    audienceCount: guestsOf(evening).length,
    giftCount: giftCountOf(evening),
  })
  // The asset address carries no revision, so a cached copy could show an outdated poster.
  return new Response(poster, { headers: { 'Content-Type': 'image/svg+xml', 'Cache-Control': 'no-store' } })
}

function describeReport(evening: Evening): Reply<typeof postEventReportSchema> {
  const [all, guests] = [ticketsOfGuests(evening).length, guestsOf(evening)]
  const seatDistribution: Record<string, number> = {}
  // Zones without guests don't appear at all, rather than with a zero.
  for (const ticket of guests) seatDistribution[zoneOf(ticket)] = (seatDistribution[zoneOf(ticket)] ?? 0) + 1
  // A percentage with one decimal: 2 of 3 gives 667 / 10 = 66.7. Without any tickets it is 0,
  // where the division would give NaN.
  const checkInRate = all ? Math.round((guests.length / all) * 1000) / 10 : 0
  const metrics = { checkInRate, gifts: giftCountOf(evening), seatDistribution }
  return { ...describePublication(evening), dramaTitle: evening.title, metrics }
}

/** What is left of an evening: a poster for everybody, and a report for its author. */
export const premiereResultRoutes: Routes = {
  [`GET ${P}/poster`]: (call) => success(describePoster(call)),
  [`GET ${P}/poster/asset`]: answerPosterPicture,

  [`GET ${P}/report`]: signedIn((call) => {
    const evening = requirePastEvening(call)
    // Being signed in isn't enough, the report is for the evening's owner alone.
    if (call.account.userId !== evening.ownerId) throw new Refusal(403, 'forbidden')
    return success(describeReport(evening))
  }),

  [`POST ${P}/poster-share-events`]: signedIn((call) => {
    const { premiereId } = requirePastEvening(call)
    const { clientEventId, channel } = call.body
    if (typeof clientEventId !== 'string' || !clientEventId || channel !== 'native_share') {
      throw new Refusal(400, 'validation_error')
    }
    // Made only from what was sent and who sent it, so the same event reported again gets the same
    // id.
    const eventId = `${premiereId}-${call.account.userId}-${clientEventId}`
    const receipt = { eventId, premiereId, clientEventId, channel, receiptAccepted: true } as const
    return success<Reply<typeof posterShareReceiptSchema>>(receipt)
  }),
}
