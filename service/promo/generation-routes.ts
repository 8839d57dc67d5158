/*
 * Answers the calls that order a picture of a thing, resume an order that came to nothing, read
 * one back, or take in a photo. Orders live in `production.generations` and are found by operation
 * key, so a repeated key describes the existing order again instead of adding one. Progress isn't
 * stored: each answer derives the state from the time since the order started, and a client sees
 * it move by asking again. A photo must be taken in before an order can name its key as
 * `source_upload`.
 */
import { createHash } from 'node:crypto'
import * as v from 'valibot'
import type { PromoMediaRef } from '@/features/promo/workbench/records/fields'
import { nonEmpty } from '@/lib/decode'
import { Refusal } from '../replies'
import type { Routes } from '../router'
import { notAdmitted } from './asset-sources'
import { thingOf } from './casting'
import { checked } from './checked'
import { describeGeneration, drawThing, isStopped } from './generations'
import { inWorkbench, missing, ROOT, type ProductionCall } from './productions'
import { now, type Generation } from './promo-world'
import { PICTURE_POINTS, spend } from './spending'

const orderSchema = v.object({
  operation_key: nonEmpty,
  requirement_id: nonEmpty,
  description: nonEmpty,
  expected_task_revision: v.nullish(v.number()),
  source_upload: v.nullish(nonEmpty),
  use_on_success: v.optional(v.literal(true)),
})
const resumeSchema = v.object({ operation_key: nonEmpty, resume_key: nonEmpty, expected_run_revision: v.number() })
const photoSchema = v.object({
  operation_key: nonEmpty,
  requirement_id: nonEmpty,
  sha256: nonEmpty,
  byte_count: v.number(),
  content_base64: nonEmpty,
})

const findGeneration = ({ production }: ProductionCall, key: unknown): Generation | undefined =>
  production.generations.find(({ operationKey }) => operationKey === key)

const answer = ({ promos, production }: ProductionCall, generation: Generation): Response =>
  Response.json(describeGeneration(production, generation, now(promos)))

/** Words that ask for trouble: "违规" is refused, "失败" comes to nothing until it is resumed. */
function startGeneration(call: ProductionCall): Response {
  const { promos, production, creation } = call
  const order = checked(orderSchema, call.body)
  // This lookup comes before every check and before spending, so sending the same order twice
  // neither costs points again nor fails on a task revision that has moved on since.
  const known = findGeneration(call, order.operation_key)
  if (known) return answer(call, known)
  const thing = thingOf(production, order.requirement_id)
  const last = production.generations.filter(({ requirementId }) => requirementId === order.requirement_id).at(-1)
  // An omitted revision falls back to the latest one and so passes. A given one must match: with
  // two earlier orders for this requirement, 2 passes and 1 is refused. With no earlier order, any
  // number is refused, as there is nothing it could match.
  const isCurrent = (order.expected_task_revision ?? last?.taskRevision) === last?.taskRevision
  if (!thing || !isCurrent) throw notAdmitted()
  if (order.description.includes('违规')) throw new Refusal(422, 'content_refused', '描述未通过检查')
  if (order.source_upload && !production.photos.has(order.source_upload)) throw notAdmitted()
  // Points are spent after all the checks above, so a refused order costs nothing.
  spend(creation, production, PICTURE_POINTS)
  const generation = drawThing(production, thing, {
    operationKey: order.operation_key,
    startedAtMs: now(promos),
    description: order.description,
    isDoomed: order.description.includes('失败'),
    isUsedOnSuccess: order.use_on_success === true,
    creationMode: order.source_upload ? 'photo' : 'ai',
    candidates: order.use_on_success ? 1 : 2,
  })
  return answer(call, generation)
}

function resumeGeneration(call: ProductionCall): Response {
  const { promos, production, body } = call
  const { operation_key, resume_key, expected_run_revision } = checked(resumeSchema, body)
  const generation = findGeneration(call, operation_key)
  if (!generation) throw missing()
  // The last resume key is kept on the generation, so a repeated resume gets the current state and
  // doesn't start another run.
  if (generation.resumeKey === resume_key) return answer(call, generation)
  const { run } = describeGeneration(production, generation, now(promos))
  // The client must name the run it saw. A first run that came to nothing has revision 1 * 4 + 3 =
  // 7, so 7 is expected here; after the resume the run is queued at 2 * 4 + 0 = 8.
  if (!isStopped(generation, now(promos)) || run?.revision !== expected_run_revision) throw notAdmitted()
  // Clearing `isDoomed` lets the new run finish, and the new start time puts it back in the queue.
  Object.assign(generation, { resumeKey: resume_key, isDoomed: false, startedAtMs: now(promos) })
  generation.runs += 1
  return answer(call, generation)
}

/** JPEG, PNG or WebP. */
const isPicture = (bytes: Buffer): boolean => /^(ffd8ff|89504e47|52494646)/.test(bytes.toString('hex', 0, 4))

/**
 * Checks a photo and remembers its operation key alone; the bytes are dropped after the check.
 * Since `photos` is a set, the same photo can be sent again without harm.
 */
function takePhoto({ production, body }: ProductionCall): Response {
  const { operation_key, requirement_id, sha256, byte_count, content_base64 } = checked(photoSchema, body)
  const bytes = Buffer.from(content_base64, 'base64')
  // The length is that of the decoded bytes, not of the base64 text. The digest is compared as
  // lowercase hex, so the same digest in capitals is refused.
  const isWhole = bytes.length === byte_count && createHash('sha256').update(bytes).digest('hex') === sha256
  if (!isWhole || !isPicture(bytes)) throw new Refusal(422, 'photo_refused', '照片未通过检查')
  production.photos.add(operation_key)
  const medium: PromoMediaRef = {
    media_version_ref: operation_key,
    sha256,
    byte_count: String(byte_count),
    role: 'main',
  }
  return Response.json({ state: 'completed', operation_key, requirement_id, media: medium })
}

export const generationRoutes: Routes = {
  [`POST ${ROOT}/generations`]: inWorkbench(startGeneration),
  [`POST ${ROOT}/generations/resume`]: inWorkbench(resumeGeneration),
  [`GET ${ROOT}/generations/:operationKey`]: inWorkbench((call) => {
    const generation = findGeneration(call, call.params.operationKey)
    if (!generation) throw missing()
    return answer(call, generation)
  }),
  [`POST ${ROOT}/photos`]: inWorkbench(takePhoto),
}
