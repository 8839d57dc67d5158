/*
 * Decodes a drawing operation for a requirement together with its task, run and candidates. Both
 * forms share operationFields; the value's own use_on_success decides whether use_state is checked
 * or dropped.
 */
import * as v from 'valibot'
import { wholeNumber } from '@/lib/decode'
import { creationMode, id, listOf, mediaRef, optional, text, workbenchDecoder } from './fields'

const runState = v.picklist(['queued', 'running', 'waiting', 'completed', 'blocked', 'unknown', 'cancelled'])

const operationFields = {
  operation_key: id,
  requirement_id: id,
  description: text(2000),
  creation_mode: creationMode,
  state: v.picklist([
    'preparing',
    'queued',
    'running',
    'waiting',
    'awaiting_confirmation',
    'blocked',
    'unknown',
    'cancelled',
  ]),
  task: v.nullable(v.object({ id, revision: wholeNumber, selection_revision: wholeNumber })),
  run: v.nullable(
    v.object({ id, revision: wholeNumber, state: runState, issue_code: v.exactOptional(v.nullable(text(96))) }),
  ),
  candidates: listOf(
    v.object({ candidate_set_ref: id, candidate_key: id, outputs: v.object({ image: mediaRef }) }),
    100,
  ),
}

/** Its first result becomes the choice by itself, and this is how far that is. */
const usedOnSuccess = v.object({
  ...operationFields,
  use_on_success: v.literal(true),
  use_state: optional(v.picklist(['pending', 'blocked', 'completed', 'unbound'])),
})
const isUsedOnSuccess = v.object({ use_on_success: v.literal(true) })
/**
 * Accepts any value and gives undefined, so a stray flag or state does not make the operation
 * fail.
 */
const nothing = v.fallback(v.optional(v.undefined()), undefined)

/**
 * Chooses by the raw value: where use_on_success is true, an unknown use_state is refused; where
 * it is false or missing, the same use_state is discarded.
 */
export const operationSchema = v.lazy((value) =>
  v.is(isUsedOnSuccess, value)
    ? usedOnSuccess
    : v.object({ ...operationFields, use_on_success: nothing, use_state: nothing }),
)

/** Pictures that are drawn for a requirement. */
export type PromoOperation = v.InferOutput<typeof operationSchema>

export const decodePromoOperation = workbenchDecoder(operationSchema)
