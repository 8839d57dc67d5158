import * as v from 'valibot'
import { textIfGiven } from '@/lib/decode'
import type { PromoSourceResult } from '../workbench/commands/intent'
import { id, type PromoVersionRef } from '../workbench/records/fields'

/** What a read is for, and all that its answer depends on. */
export type ReadKey = readonly [kind: string, ...dependencies: unknown[]]

/** Where the pictures of one age come from. */
export type PeriodChoice = { source_result: PromoSourceResult } | { source_library: PromoVersionRef }

export interface PersonPreparationRequest {
  operation_key: string
  role_id: string
  display_name: string
  /** A drawn person, or one of the library; neither for somebody new. */
  source_preparation_ref?: string
  person_id?: string
}

export interface PersonGenerationRequest {
  operation_key: string
  description: string
  shared_requirements?: string
  /** The photo that was sent before. */
  source_upload?: string
  /** Only this age, once more. */
  period_id?: string
}

export interface PersonGenerationStart extends Omit<PersonGenerationRequest, 'period_id'> {
  role_id: string
  display_name: string
  /** The server counts those of one name. */
  numbered_name?: true
}

export interface PersonUseViewRequest {
  operation_key: string
  preparation_ref: string
  choices?: Record<string, PeriodChoice>
}

export type PersonUseRequest =
  | { operation_key: string; view_ref: string; view_digest: string }
  /** Once more what was confirmed before. */
  | {
      operation_key: string
      source_view_ref: string
      person_id: string
      role_id: string
      composition_ref: string
      composition_revision: number
    }

/** How things stood when somebody was ordered. */
export interface OrderMark {
  /** The drawn person gets the role, unless it was given away since. */
  selectOnCompletion?: true
  /** Names the choice that the role had. */
  replaces?: string
  /** The newest drawing of the person who lacked some ages. */
  follows?: string
}

/**
 * What is about to be sent, or was sent without an answer yet. It is written down first, so that after any loss the
 * same thing is asked for again, and never twice.
 */
export type PendingPersonOperation =
  | ({ kind: 'prepare'; body: PersonPreparationRequest; next?: PersonGenerationRequest } & OrderMark)
  | { kind: 'view'; body: PersonUseViewRequest; role: string; person: string; name: string }
  | ({
      kind: 'generate'
      body: PersonGenerationRequest
      role: string
      person?: string
      /** One of these two says how it is sent. */
      preparation?: string
      start?: PersonGenerationStart
    } & OrderMark)
  | { kind: 'confirm'; body: PersonUseRequest; role: string; person: string; generation?: string }

export type PendingOf<Kind extends PendingPersonOperation['kind']> = Extract<PendingPersonOperation, { kind: Kind }>

const texts = <Name extends string>(...names: Name[]) =>
  Object.fromEntries(names.map((name) => [name, v.string()])) as Record<Name, v.StringSchema<undefined>>
const generationBody = v.looseObject({ operation_key: id, description: v.string() })

const storedSchema = v.variant('kind', [
  v.looseObject({
    kind: v.literal('prepare'),
    body: v.looseObject({ operation_key: id, ...texts('role_id', 'display_name') }),
    next: v.exactOptional(generationBody),
  }),
  v.looseObject({
    kind: v.literal('view'),
    body: v.looseObject({ operation_key: id }),
    ...texts('role', 'person', 'name'),
  }),
  v.looseObject({ kind: v.literal('generate'), body: generationBody, role: v.string(), person: textIfGiven }),
  v.looseObject({
    kind: v.literal('confirm'),
    body: v.looseObject({ operation_key: id }),
    ...texts('role', 'person'),
  }),
])

/** Null for anything that this app didn't write. */
export function readStoredOperation(stored: unknown): PendingPersonOperation | null {
  return v.is(storedSchema, stored) ? (stored as PendingPersonOperation) : null
}

export const operationKeyOf = ({ body }: PendingPersonOperation): string => body.operation_key
export const operationRoleOf = (operation: PendingPersonOperation): string =>
  operation.kind === 'prepare' ? operation.body.role_id : operation.role
/** The key under which somebody is drawn, or will be. */
export const drawnKeyOf = (operation: PendingPersonOperation): string =>
  operation.kind === 'prepare' && operation.next ? operation.next.operation_key : operationKeyOf(operation)

/** The server may have begun with it. */
export const isSent = (operation: PendingPersonOperation): operation is PendingOf<'generate'> | PendingOf<'confirm'> =>
  operation.kind === 'generate' || operation.kind === 'confirm'

/** Only makes ready what may be confirmed or drawn later. Nothing is lost with it. */
export const isPreparatory = (operation: PendingPersonOperation): boolean =>
  operation.kind === 'view' || (operation.kind === 'prepare' && !operation.next)
