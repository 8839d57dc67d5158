/*
 * Handles an author's request for a premiere, from the price quote through the application to the
 * list of their own premieres. An application is checked against drama, slot, words, voice sample
 * and price before points are spent and an evening begins. Prices, the threshold, taken slots and
 * given answers live on the desk of the world, which the development route at the end can change.
 * The price a quote names has to come back with the application, so a change of price in between
 * is noticed.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import { addSampleChats } from '../../creation/sample-chats'
import { creationOf } from '../../creation/creation-world'
import { requireDrama } from '../../creation/dramas/dramas'
import { soundAddress } from '../../creation/speech/read-aloud'
import type { Person } from '../../people'
import { Refusal, success, type Reply } from '../../replies'
import { signedIn, type Call, type Routes } from '../../router'
import { requireAvailable, spendPoints } from '../../wallet/points-account'
import type { dramaEligibilitySchema } from '@/features/launch/apply/drama-eligibility'
import type { ceremonyVoiceQuoteSchema } from '@/features/launch/apply/voice-quote'
import { filledTrimmed, nonEmpty } from '@/lib/decode'
import { beginEvening, isoTime, requireEvening, type Evening } from '../evening'
import type { SpeechName } from '../speeches'
import { deskOf } from './desk'
import { describeBooking, eligibilityOf, ownPremieresOf } from './own-premieres'
import { slotsOf } from './slots'

type OwnCall = Call & { account: Person }

/**
 * The quote and the application share these rules, so both count the same words when they work out
 * the price.
 */
const words = v.pipe(filledTrimmed, v.maxLength(200))
const wordsSchema = v.object({ creatorWords: words, curtainThanks: words })
/**
 * Unknown fields are dropped at the top level but refused inside the ceremony, because only that
 * part is a strict object. Both price fields may be missing here; pay then refuses the order as
 * stale.
 */
const applicationSchema = v.object({
  dramaId: nonEmpty,
  slotId: nonEmpty,
  ceremony: v.strictObject({
    ...wordsSchema.entries,
    schemaVersion: v.literal(1),
    sampleAssetId: v.nullable(v.string()),
    billingPolicyVersion: v.optional(v.number()),
    maximumPoints: v.optional(v.number()),
  }),
})
type Order = v.InferOutput<typeof applicationSchema>

/**
 * Callers have to go on with the returned value, not the body: it holds what the schema made of
 * the input. Any mismatch becomes the same 400, without naming the field.
 */
function checked<Schema extends v.GenericSchema>(schema: Schema, body: unknown): v.InferOutput<Schema> {
  const result = v.safeParse(schema, body)
  if (!result.success) throw new Refusal(400, 'validation_error', '申请内容不完整，请检查后重新提交')
  return result.output
}

/** What it may cost at most that a voice says these words. */
const pointsFor = ({ world }: Call, { creatorWords, curtainThanks }: v.InferOutput<typeof wordsSchema>): number =>
  Math.max(1, Math.ceil((creatorWords.length + curtainThanks.length) * deskOf(world).pointsPerCharacter))

/**
 * Nothing is reserved yet; this only names the price. At the desk's first rate of 0.5, two words
 * of two characters each come to 4 × 0.5 = 2 points. Less than one point is rounded up to 1.
 */
function quote(call: OwnCall): Response {
  const { policyVersion, isVoiceServiceOn } = deskOf(call.world)
  return success<Reply<typeof ceremonyVoiceQuoteSchema>>({
    reservedPoints: pointsFor(call, checked(wordsSchema, call.body)),
    policyVersion,
    rateCatalogVersion: 'rates-1',
    billingRequired: true,
    providerEnabled: isVoiceServiceOn,
    executable: isVoiceServiceOn,
  })
}

/**
 * Slots are worked out anew from the current time, so an id from an older list may be gone and
 * ends in slot_not_found. A slot that is still offered but has no place left gets slot_full
 * instead.
 */
function requireSlot({ world }: Call, slotId: string) {
  const slot = slotsOf(world, Date.now()).find((one) => one.slotId === slotId)
  if (!slot) throw new Refusal(409, 'slot_not_found', '该档期已结束申请')
  if (slot.reservedCount >= slot.capacity) throw new Refusal(409, 'slot_full', '该档期已满')
  return slot
}

/**
 * The keys are the eligibility states other than "eligible", and each also serves as the error
 * code. A new state without a text here fails to compile in grant.
 */
const REFUSALS = {
  drama_not_eligible: '视频未通过审核，不可发起首映礼',
  release_mode_locked: '已设置直接发布定时，不可再发起首映礼',
  drama_premiere_active: '该视频已有进行中的首映礼，不可重复申请',
}

/**
 * Null means that no sample is used and passes. Any other id must belong to an upload of this
 * account that was made for the ceremony voice; a missing upload, another owner and another
 * purpose all get the same refusal.
 */
function checkSample({ world, account }: OwnCall, sampleAssetId: string | null): void {
  const session = [...world.uploads.values()].find(({ mediaId }) => mediaId === sampleAssetId)
  const isOwn = session?.ownerId === account.userId && session.file.purpose === 'premiere_ceremony_voice'
  if (sampleAssetId !== null && !isOwn) throw new Refusal(422, 'ceremony_sample_invalid', '音色样本不可用，请重新录制')
}

/** Takes what it may cost. */
function pay(call: OwnCall, { ceremony }: Order): void {
  // A missing maximum counts as 0, which is below every price because the price is at least 1. The
  // order is then refused as stale.
  const { billingPolicyVersion, maximumPoints = 0 } = ceremony
  const points = pointsFor(call, ceremony)
  // The version has to match even if the new price is lower. With the version right, a maximum of
  // 3 still fails against a price of 36.
  if (billingPolicyVersion !== deskOf(call.world).policyVersion || maximumPoints < points) {
    throw new Refusal(409, 'model_quote_stale', '积分报价已变化')
  }
  const { world, account } = call
  // Throws when the balance is too small, so it has to stand before the spending.
  requireAvailable(world.points, account.userId, points, '积分不足，请充值后重新提交')
  spendPoints(world.points, account.userId, points, 'premiere.ceremony')
}

/** Nothing is taken or begun before all of it can be granted. */
function grant(call: OwnCall): object {
  const { world, account } = call
  const order = checked(applicationSchema, call.body)
  const { creatorWords, curtainThanks, sampleAssetId } = order.ceremony
  const drama = requireDrama(creationOf(world, addSampleChats), account.userId, order.dramaId)
  // Eligibility comes before the slot, so a drama with an active premiere hears about that first,
  // whatever slot was asked for.
  const eligibility = eligibilityOf(world, drama)
  if (eligibility !== 'eligible') throw new Refusal(409, eligibility, REFUSALS[eligibility])
  const { slotId, startsAtMs, deadlineAtMs } = requireSlot(call, order.slotId)
  if ((creatorWords + curtainThanks).includes('不通过')) {
    throw new Refusal(422, 'ceremony_text_rejected', '文案未通过审核，请修改后重新提交')
  }
  // The last check that concerns the application itself. Payment follows it, since a refusal after
  // spending would keep the points without giving a premiere.
  checkSample(call, sampleAssetId)
  pay(call, order)
  // The evening begins only after payment has gone through. Nothing from the slot check to here
  // waits, so no other request can take the same place in between. The threshold is copied from
  // the desk, which keeps later changes of it away from this premiere.
  const evening = beginEvening(world, {
    premiereId: `premiere-${randomUUID()}`,
    drama: { ...drama.work, title: drama.title },
    startsAtMs,
    pace: 1,
    kind: 'stage',
    speechKind: 'short',
    firstTicketState: 'none',
    gathering: { threshold: deskOf(world).threshold, deadlineAtMs },
    application: {
      slotId,
      appliedAtMs: Date.now(),
      sampleAssetId,
      words: { opening: creatorWords, curtain: curtainThanks },
    },
  })
  // The answer is a picture of this moment. It is kept under the key and does not follow the
  // premiere as supporters arrive.
  const { premiereId, state, revision, assistCount, ruleSnapshot } = describeBooking(evening)
  return { premiereId, state, revision, slotId, assistCount, ruleSnapshot, correlationId: randomUUID() }
}

/** A second request under the same key gets the first answer; a refusal leaves the key as it was. */
function apply(call: OwnCall): Response {
  const key = call.request.headers.get('idempotency-key')
  if (!key) throw new Refusal(400, 'idempotency_key_required')
  const { answers } = deskOf(call.world)
  // The user id is part of the place, so two people who send the same key do not get each other's
  // answers.
  const place = `${call.account.userId} ${key}`
  // Only the key decides: a repeated request gets the first answer even if its body names another
  // slot. When grant throws, the line that stores the answer is not reached, and the key can be
  // used again.
  const answer = answers.get(place) ?? grant(call)
  answers.set(place, answer)
  return success(answer)
}

/**
 * Counted from the application: after 19 seconds a voice is still pending, from 20 seconds on it
 * has an address.
 */
const VOICE_TAKES_MS = 20_000

function describeVoice({ application, speeches }: Evening, name: SpeechName) {
  if (!application) return { mode: 'text', audioUrl: null }
  if (Date.now() < application.appliedAtMs + VOICE_TAKES_MS) return { mode: 'pending', audioUrl: null }
  const mode = application.sampleAssetId === null ? 'standard' : 'cloned'
  return { mode, audioUrl: soundAddress(speeches[name].mediaId) }
}

function answerCeremony(call: OwnCall): Response {
  const evening = requireEvening(call)
  const { application, ownerId } = evening
  // Ownership is checked before the application, so others get the same 403 whether or not there
  // is one.
  if (ownerId !== call.account.userId) throw new Refusal(403, 'forbidden')
  if (!application) throw new Refusal(404, 'ceremony_submission_not_found')
  return success({
    schemaVersion: 1,
    dramaId: describeBooking(evening).dramaId,
    submittedAt: isoTime(application.appliedAtMs),
    creatorWords: application.words.opening,
    curtainThanks: application.words.curtain,
    opening: describeVoice(evening, 'opening'),
    curtain: describeVoice(evening, 'curtain'),
  })
}

function listOwn({ world, account, url }: OwnCall): Response {
  const wanted = url.searchParams.get('status') ?? 'all'
  // The reversal works on the new array that map returns, so the order kept in the world stays as
  // it is.
  const own = ownPremieresOf(world, account.userId).map(describeBooking).reverse()
  // Total and facets count all own premieres, not just the wanted ones, so the numbers stay the
  // same whichever status is chosen.
  const count = (state: string): number => own.filter((one) => one.state === state).length
  return success({
    items: own.filter(({ state }) => wanted === 'all' || state === wanted),
    total: own.length,
    facets: { all: own.length, booking: count('booking'), scheduled: count('scheduled') },
  })
}

export const applicationRoutes: Routes = {
  'GET /api/v1/premieres': signedIn(listOwn),
  'GET /api/v1/premieres/:premiereId': (call) => success(describeBooking(requireEvening(call))),
  'GET /api/v1/premieres/:premiereId/ceremony-submission': signedIn(answerCeremony),

  'GET /api/v1/dramas/:assetId/premiere-eligibility': signedIn(({ world, account, params }) => {
    const drama = requireDrama(creationOf(world, addSampleChats), account.userId, params.assetId ?? '')
    const eligibilityState = eligibilityOf(world, drama)
    // Sent without the envelope that success puts around other answers, so readers find the fields
    // at the top level.
    return Response.json({
      dramaId: drama.assetId,
      title: drama.title,
      eligible: eligibilityState === 'eligible',
      // Versions of the app that are still in use take no answer without it.
      eligibilityState,
      hasActivePremiere: eligibilityState === 'drama_premiere_active',
      directPublishScheduled: eligibilityState === 'release_mode_locked',
    } satisfies Reply<typeof dramaEligibilitySchema> & { eligibilityState: string })
  }),

  'GET /api/v1/premiere-slots': signedIn(({ world }) =>
    success({
      items: slotsOf(world, Date.now()).map(({ startsAtMs, deadlineAtMs, ...slot }) => ({
        ...slot,
        startsAt: isoTime(startsAtMs),
        deadlineAt: isoTime(deadlineAtMs),
        applicationEligible: true,
        applicationBlockedReason: null,
      })),
    }),
  ),

  'POST /api/v1/premieres/ceremony-voice-quote': signedIn(quote),
  'POST /api/v1/premieres': signedIn(apply),
}

/**
 * Every field may be left out, but an unknown one is refused, so a misspelt name does not pass
 * unnoticed.
 */
const changeSchema = v.strictObject({
  /** The price of a character changes; quotes from before are void. */
  pointsPerCharacter: v.optional(v.pipe(v.number(), v.minValue(0))),
  isVoiceServiceOn: v.optional(v.boolean()),
  /** For premieres that are asked for from now on. */
  threshold: v.optional(v.pipe(v.number(), v.integer(), v.minValue(1))),
  /** Others were quicker. */
  takeSlot: v.optional(v.string()),
})

function change({ world, body }: Call): Response {
  const order = v.safeParse(changeSchema, body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { pointsPerCharacter, isVoiceServiceOn, threshold, takeSlot } = order.output
  const desk = deskOf(world)
  // Price and version move together, because pay recognises an old quote by its version. Sending
  // the same price again also makes earlier quotes stale.
  if (pointsPerCharacter !== undefined)
    Object.assign(desk, { pointsPerCharacter, policyVersion: desk.policyVersion + 1 })
  // Uses ?? and not ||, so that false switches the service off and is not mistaken for a missing
  // field.
  desk.isVoiceServiceOn = isVoiceServiceOn ?? desk.isVoiceServiceOn
  desk.threshold = threshold ?? desk.threshold
  if (takeSlot) desk.takenSlots.add(takeSlot)
  return success({ ...desk, answers: desk.answers.size })
}

export const applicationTools: Routes = {
  'POST /dev/premiere-applications': change,
}
