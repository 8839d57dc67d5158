/*
 * Answers what a client reads of an evening: its state now, its program, the address of one film
 * and the stitched stream. The snapshot is put together from the place in the program at one
 * moment, the counters, the words of the ceremony and, if asked for, the stage with its sound.
 * What it holds depends on who asks: the owner also gets the counts, and each person gets a resume
 * token of their own. Nothing here changes the evening.
 */
import type { liveSnapshotSchema } from '@/features/launch/live/live-decode'
import type { mediaSourceSchema } from '@/features/launch/live/media-source-decode'
import type { programSchema } from '@/features/launch/live/program-decode'
import { ADDRESS_MS, signMediaAddress } from '../media-addresses'
import type { Person } from '../people'
import { Refusal, success, type Reply } from '../replies'
import { signedIn, type Call, type Routes } from '../router'
import {
  isoTime,
  placeAt,
  projectionOf,
  requireEvening,
  rowToShow,
  scopeOf,
  ticketsOfGuests,
  writeEveningPlaylist,
  type Evening,
  type EveningItem,
} from './evening'
import { answerPlaylist } from './playlist-reply'
import { describeStage } from './ceremony-audio-routes'
import { isAdmitted } from './tickets'

const P = '/api/v1/premieres/:premiereId'

/**
 * Counts by going through the events, so there is no counter to keep in step with them.
 */
const countOf = ({ events }: Evening, kind: string): number => events.filter((event) => event.kind === kind).length

/** Who has supported the premiere sits among the family. */
function countFor(evening: Evening) {
  // A ticket that is just issued hasn't been checked in. Turning somebody away sets theirs back to
  // this state, which takes them out of the counts.
  const checkedIn = ticketsOfGuests(evening).filter(({ state }) => state !== 'issued')
  const family = checkedIn.filter(({ source }) => source === 'assist').length
  // The audience is what remains after the family, so the seats add up to checkInCount: of 2
  // checked in with 1 from support, each has 1.
  return {
    checkInCount: checkedIn.length,
    checkedInSeats: { guest: 0, family, audience: checkedIn.length - family, other: 0 },
    flowerCount: countOf(evening, 'premiere.flower'),
    applauseCount: countOf(evening, 'premiere.applause'),
    movedCount: evening.moved.size,
    danmakuCount: countOf(evening, 'premiere.danmaku'),
  }
}

/**
 * Only the credits and the curtain call carry such content; other items get an empty object, which
 * adds no key when it is spread.
 */
function describeContent({ title, speeches }: Evening, { type }: EveningItem, creatorDisplayName: string | null) {
  const unavailable = 'unavailable' as const
  const common = {
    storyTitle: title,
    creatorDisplayName,
    assetCreatedAt: null,
    aiDisclosure: '本片含 AI 生成内容',
    checkedInNames: ['陈默', '小满'],
    omittedCount: 1,
    contentState: 'ready',
    tts: unavailable,
    video: unavailable,
    voice: unavailable,
    media: unavailable,
  }
  // The credits repeat the words of the opening speech.
  if (type === 'credits') return { ceremonyContent: { ...common, creatorWords: speeches.opening.text } }
  if (type !== 'curtain_call') return {}
  return { ceremonyContent: { ...common, curtainMode: 'text' as const, curtainThanks: speeches.curtain.text } }
}

function describeEvening(call: Call, person: Person): Reply<typeof liveSnapshotSchema> {
  const evening = requireEvening(call)
  const { userId } = person
  // Read once and used for state, row and offset, so that they can't disagree at the border
  // between two items.
  const nowMs = Date.now()
  const { state, endsAtMs } = placeAt(evening, nowMs)
  const row = rowToShow(evening, nowMs)
  const { premiereId, ownerId, programRevision, kind, title } = evening
  const owner = call.world.accounts.get(ownerId)
  // The account may be gone from the world; the evening is then described without a name.
  const creatorDisplayName = owner?.name ?? null
  const isOwner = ownerId === userId
  // Both are needed: an evening of the stage kind and a client that asks for it by this header.
  // Else the answer has neither of the two stage keys, rather than empty ones.
  const hasStage = kind === 'stage' && call.request.headers.get('x-lumo-premiere-stage') === 'true'
  // Optional parts are spread from a condition, and a false one adds no key. The offset is in
  // whole seconds, rounded down: 6.9 seconds into an item gives 6.
  return {
    premiereId,
    state,
    // Counters and the time leave it as it is: else no two reads would agree.
    snapshotRevision: [state, row?.item.programItemId, programRevision].join('-'),
    programRevision,
    projectionVersion: projectionOf(evening),
    cursorScope: scopeOf(evening),
    serverNow: isoTime(nowMs),
    effectiveStartAt: isoTime(evening.startsAtMs),
    effectiveEndAt: isoTime(endsAtMs),
    permissions: { role: isOwner ? 'creator' : 'viewer', canReadProgram: true },
    currentItem: row
      ? {
          ...row.item,
          itemStartAt: isoTime(row.startMs),
          itemEndAt: isoTime(row.endMs),
          offsetSeconds: Math.floor((nowMs - row.startMs) / 1000),
          ...describeContent(evening, row.item, creatorDisplayName),
        }
      : null,
    openingCopy: { creatorDisplayName, creatorWords: evening.speeches.opening.text },
    ...(owner?.avatarUrl && { creatorAvatarUrl: owner.avatarUrl }),
    ...(isOwner && { creatorAggregate: countFor(evening) }),
    screening: {
      title,
      movedCount: evening.moved.size,
      hasMoved: evening.moved.has(userId),
      canMove: state === 'live' && isAdmitted(evening, person),
    },
    ...(hasStage && { stagePresentation: true, stage: describeStage(evening, person, row?.item) }),
  }
}

function describeFilm({ premiereId, items }: Evening, itemId = ''): Reply<typeof mediaSourceSchema> {
  const item = items.find(({ programItemId }) => programItemId === itemId)
  const { mediaId, mediaGeneration, deliveryId } = item ?? {}
  // An item can be in the program without a film, as a ceremony is. That is answered like an
  // unknown id. A generation of 0 counts as none.
  if (!item || !mediaId || !mediaGeneration || !deliveryId) throw new Refusal(404, 'program_item_not_found')
  // Not rounded, unlike the addresses of the speeches: a later call gets another end, and with it
  // another descriptorId.
  const untilMs = Date.now() + ADDRESS_MS
  // The key is joined with an ampersand because the signed address already has a query.
  const url = `${signMediaAddress(`/videos/${mediaId}/720p.m3u8`, untilMs)}&auth_key=${untilMs}`
  return {
    premiereId,
    programItemId: itemId,
    programItemType: item.type,
    mediaId,
    mediaGeneration,
    deliveryId,
    descriptorId: `${itemId}-${untilMs}`,
    issuedAt: isoTime(Date.now()),
    audienceRef: 'everybody',
    purpose: 'premiere_program',
    expiresAt: isoTime(untilMs),
    defaultQuality: '720p',
    sources: [{ quality: '720p', protocol: 'hls', url }],
  }
}

export const eveningRoutes: Routes = {
  [`GET ${P}/live-snapshot`]: signedIn((call) => success(describeEvening(call, call.account))),

  [`GET ${P}/program`]: signedIn((call) => success<Reply<typeof programSchema>>({ items: requireEvening(call).items })),

  [`GET ${P}/program-items/:itemId/playback-descriptor`]: signedIn((call) =>
    success(describeFilm(requireEvening(call), call.params.itemId)),
  ),

  // A video element asks for it, which has no token.
  [`GET ${P}/stitched.m3u8`]: (call) => {
    const evening = requireEvening(call)
    // Evenings of this kind are played item by item through the descriptors above, so they have no
    // common stream.
    if (evening.kind === 'items') throw new Refusal(404, 'stream_not_found')
    // Only the exact word "true" asks for the stream from its start; anything else counts as no.
    return answerPlaylist(writeEveningPlaylist(evening, Date.now(), call.url.searchParams.get('fromStart') === 'true'))
  },
}
