/*
 * Sends a creator's verdict on a character look and keeps track of it until its fate is known.
 * `act` stores a record and sends it; a matching receipt removes the record. After a failure,
 * `recover` asks the server and either drops the record or allows `retry`, which sends the same
 * operation key again. Call `restore` before `act`, or a record from an earlier visit goes
 * unnoticed and is overwritten. The methods share one pending record, so one action at a time can
 * be open per production.
 */
import * as v from 'valibot'
import { isAccessRefused, isRefusal } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-types'
import { assertConsumerScope } from '@/api/service-runtime'
import { sha256Digest } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { createUuid } from '@/platform/random'
import { storage } from '@/platform/storage'
import { capturePromoLease } from '../../promo-lease'
import {
  characterRequestSchema,
  decodePromoCharacterRequest,
  type PromoCharacterRequest,
} from '../../workbench/records/character-request'
import { listOf, workbenchDecoder } from '../../workbench/records/fields'
import { isReviewComment, readReviewRecord, type PromoCharacterReviewRecord } from './character-review-record'

export type PromoCharacterReviewApi = ReturnType<typeof createPromoCharacterReviewApi>
type PreparedLook = NonNullable<PromoCharacterRequest['current']>
type Receipt = v.InferOutput<typeof receiptSchema>

const AREA = 'lumo-character-review-v1'

const receiptSchema = v.looseObject({ prepared_ref: v.string(), package_digest: v.string() })
/**
 * An applied operation has to bring its receipt. Without one the reply is turned down in
 * `recover`, and the record stays.
 */
const operationSchema = v.union([
  v.object({ applied: v.literal(true), receipt: receiptSchema }),
  v.object({ applied: v.literal(false) }),
])
const imageSchema = v.object({
  url: v.pipe(v.string(), v.regex(/^data:image\/(?:png|jpeg|webp);base64,[A-Za-z0-9+/=]+$/)),
  sha256: v.string(),
  byte_count: v.number(),
})
const decodeList = workbenchDecoder(v.object({ items: listOf(characterRequestSchema, 100) }))

const encode = encodeURIComponent
const checkFirst = (): Error => new Error('请先核对原操作')

/**
 * What a creator says of the looks of their characters. It is written down before it is sent, and after a lost answer the
 * server is asked whether it has arrived, so that nothing is said twice.
 */
export function createPromoCharacterReviewApi(productionId: string, ownerId: string, onInvalidated: () => void) {
  const lease = capturePromoLease(ownerId)
  const { lane, origin } = lease.scope
  // Each part is encoded, so a colon inside an id can't pass for the separator. Every owner and
  // production has a record of its own within a lane and origin.
  const storageKey = [AREA, lane, origin, ownerId, productionId].map(encode).join(':')
  const base = `/api/v2/promo-creations/${encode(productionId)}/character-assets/requests`
  // Falls once, through `end` or `dispose`, and never rises again; a new visit needs a new object.
  let isActive = true
  // Set by `recover` alone, and taken back by `retry` and by each change through `remember`.
  let mayRetry = false
  let pending: PromoCharacterReviewRecord | null = null

  function end(): void {
    // A refused request and the end of the lease can both lead here; `onInvalidated` is called for
    // the first one only.
    if (!isActive) return
    isActive = false
    onInvalidated()
  }
  const release = lease.onEnd(end)

  function check(): void {
    assertConsumerScope(lease.scope)
    if (!isActive || !lease.isSameOwner()) throw new Error('登录状态已变化，请重新进入')
  }

  async function request(path: string, options: ApiRequestOptions = {}): Promise<unknown> {
    check()
    try {
      const { data } = await getConsumerApiClient().request(base + path, { ...options, responseMode: 'raw' })
      // The session may have changed while the request was under way; its answer is then not
      // handed out.
      check()
      return data
    } catch (error) {
      // Comes before the look at the error, so a changed session is reported as such. For refused
      // access `end` runs and the caller still gets the refusal itself; later calls fail in
      // `check`.
      check()
      if (isAccessRefused(error)) end()
      throw error
    }
  }

  function remember(record: PromoCharacterReviewRecord | null): void {
    check()
    // Storage is written first. If that throws, `pending` stays as it was, and `act` doesn't get
    // as far as sending.
    storage.set(storageKey, record)
    pending = record
    mayRetry = false
  }

  /** The answer is about this very look. */
  function requireReceipt(receipt: unknown, { command }: PromoCharacterReviewRecord): Receipt {
    const isOwn =
      v.is(receiptSchema, receipt) &&
      receipt.prepared_ref === command.prepared_ref &&
      receipt.package_digest === command.package_digest
    if (!isOwn) throw new Error('原操作回执不匹配')
    return receipt
  }

  async function send(): Promise<Receipt> {
    const record = pending
    if (!record) throw new Error('没有待核对操作')
    const { requestRef, command } = record
    try {
      const reply = await request(`/${encode(requestRef)}/events`, { method: 'POST', body: JSON.stringify(command) })
      const receipt = requireReceipt(reply, record)
      // Only after the receipt has matched. A receipt for another look throws above and leaves the
      // record pending.
      remember(null)
      return receipt
    } catch (error) {
      // A refusal is marked and kept until `recover` has asked about it. After other errors, such
      // as a lost answer, the record stays unmarked, because the action may have arrived.
      if (isRefusal(error)) {
        // Noted also when the refusal has ended this visit: the next one lets go of it.
        pending = { ...record, rejected: true }
        // Written directly and not through `remember`, whose `check` would throw once the refusal
        // has ended this visit.
        storage.set(storageKey, pending)
      }
      throw error
    }
  }

  return {
    check,
    // A copy, so that callers can't change the record that will be sent again.
    pending: () => structuredClone(pending),
    /** The last look at the operation has shown that it never arrived. */
    retryReady: () => mayRetry,

    restore(): void {
      check()
      // Doesn't allow a retry by itself: `recover` has to ask first.
      pending = readReviewRecord(storage.get(storageKey))
    },

    list: async (): Promise<PromoCharacterRequest[]> => decodeList(await request('')).items,
    read: async (requestRef: string): Promise<PromoCharacterRequest> =>
      decodePromoCharacterRequest(await request(`/${encode(requestRef)}`)),

    /** Gives the very picture that is judged, or none. */
    async image(requestRef: string, look: PreparedLook, role: string): Promise<string> {
      const { prepared_ref, package_digest, command } = look
      if (!v.is(sha256Digest, package_digest)) throw new Error('invalid character package digest')
      const path = `/${encode(requestRef)}/media/${encode(role)}`
      const reply = await request(withQuery(path, { prepared_ref, package_digest }))
      const medium = command.package.items[0].subject.media.find((one) => one.role === role)
      // A role that the look doesn't have leaves `medium` undefined; the hashes then differ and
      // the picture is refused before `byte_count` is read.
      const isMatching =
        v.is(imageSchema, reply) && reply.sha256 === medium?.sha256 && reply.byte_count === Number(medium.byte_count)
      if (!isMatching) throw new Error('图片内容与当前候选不匹配')
      return reply.url
    },

    async act(requestRef: string, look: PreparedLook, action: 'accepted' | 'feedback', comment = ''): Promise<Receipt> {
      check()
      if (pending) throw checkFirst()
      if (look.state !== 'waiting') throw new Error('此候选已经处理')
      // A yes may come without words, while feedback needs more than spaces: '  ' passes with
      // 'accepted' and fails with 'feedback'.
      const isComplete = isReviewComment(comment) && (action === 'accepted' || comment.trim() !== '')
      if (!isComplete) throw new Error('请填写 4000 字以内的修改意见')
      const { prepared_ref, package_digest } = look
      // The operation key is made once per action and stored with it. It is what `recover` asks
      // about and what a retry sends again.
      const command = { operation_key: createUuid(), prepared_ref, package_digest, action, comment }
      remember({ requestRef, command })
      return send()
    },

    /** Asks what became of the action, and sends nothing. */
    async recover(): Promise<void> {
      check()
      const record = pending
      if (!record) return
      const { requestRef, command, rejected } = record
      const reply = await request(`/${encode(requestRef)}/operations/${encode(command.operation_key)}`)
      if (!v.is(operationSchema, reply)) throw new Error('原操作回执不匹配')
      // The receipt is checked before the record is dropped, so a mismatch keeps it.
      if (reply.applied) requireReceipt(reply.receipt, record)
      // Applied: done, forget it. Not applied but refused: forget it too, so that something else
      // can be said. Not applied and not refused: it never arrived, so the same record may be sent
      // again.
      if (reply.applied || rejected) remember(null)
      else mayRetry = true
    },

    async retry(): Promise<Receipt> {
      check()
      if (!mayRetry) throw checkFirst()
      // Used up before sending, so a second call has to go through `recover` first, even while
      // this one is still under way.
      mayRetry = false
      return send()
    },

    /** What was written down stays for the next visit. */
    dispose(): void {
      // Set here and not through `end`, so closing in the ordinary way doesn't call
      // `onInvalidated`.
      isActive = false
      release()
    },
  }
}
