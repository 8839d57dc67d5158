import * as v from 'valibot'
import { lenient, readableEntries } from '@/lib/decode'
import { creationMode, id, workbenchDecoder } from '../workbench/records/fields'

/** Keeps what it doesn't know, since records are compared whole. The type names only what is known. */
const record = <Entries extends v.ObjectEntries>(entries: Entries) =>
  v.looseObject(entries) as unknown as v.ObjectSchema<Entries, undefined>

const text = v.fallback(v.string(), '')
const digits = v.pipe(v.union([v.string(), v.number()]), v.transform(String))
const texts = v.fallback(readableEntries(v.string()), [])
const listOf = <Schema extends v.GenericSchema>(entry: Schema) => v.fallback(readableEntries(entry), [])
const orNull = <Schema extends v.GenericSchema>(schema: Schema) => v.fallback(v.nullable(schema), null)

const versionRef = record({ ref: v.string(), sha256: v.string() })
const mediaRef = record({
  media_version_ref: v.string(),
  sha256: v.string(),
  byte_count: digits,
  role: lenient(v.string()),
})
const sourceResult = record({ operation_key: v.string(), candidate_set_ref: v.string(), candidate_key: v.string() })

const periodSchema = record({
  period_id: id,
  /** As the story names the age, such as "青年时期". */
  label: text,
  definition: text,
  library_version: versionRef,
  media: listOf(mediaRef),
})
export type PersonPeriod = v.InferOutput<typeof periodSchema>

const personSchema = record({
  person_id: id,
  display_name: text,
  /** The address of its cover. */
  display_path: lenient(v.string()),
  base_media: listOf(mediaRef),
  periods: listOf(periodSchema),
  composition_ref: lenient(v.string()),
  composition_revision: v.fallback(v.number(), 0),
  base_library: orNull(versionRef),
})
/** Somebody in the creator's library, in all the ages there are pictures of. */
export type PersonRecord = v.InferOutput<typeof personSchema>
export const decodePerson = workbenchDecoder(personSchema)

const pageSchema = record({ items: readableEntries(personSchema), next_cursor: orNull(v.string()) })
export type PersonPage = v.InferOutput<typeof pageSchema>
export const decodePersonPage = workbenchDecoder(pageSchema)

const candidateSchema = record({
  candidate_set_ref: text,
  candidate_key: text,
  outputs: v.fallback(record({ image: lenient(mediaRef) }), { image: undefined }),
})
const runSchema = record({ state: text, issue_code: lenient(v.string()) })

// A job that can't be read still counts as one: without it the person isn't whole.
const jobSchema = v.fallback(
  record({
    operation_key: text,
    requirement_id: text,
    period_id: text,
    description: text,
    state: text,
    run: lenient(runSchema),
    candidates: listOf(candidateSchema),
  }),
  { operation_key: '', requirement_id: '', period_id: '', description: '', state: '', candidates: [] },
)
export type GenerationCandidate = v.InferOutput<typeof candidateSchema>
/** The pictures of one age, while they are drawn and afterwards. */
export type PersonGenerationJob = v.InferOutput<typeof jobSchema>

const bindingSchema = record({ requirement_id: v.string(), binding_revision: v.number(), library_version: versionRef })
/** What was chosen for a requirement, and how many choices were made for it until then. */
export type RoleBinding = v.InferOutput<typeof bindingSchema>

const generationReceipt = record({ jobs: v.array(jobSchema) })
const roleReceipt = record({
  role_id: v.string(),
  person_id: v.string(),
  composition_ref: lenient(v.string()),
  bindings: v.record(v.string(), bindingSchema),
})
export type PersonRoleReceipt = v.InferOutput<typeof roleReceipt>

const usePeriodSchema = record({ period_id: text, label: text, requirement_ids: texts })
const useSchema = record({
  operation_key: id,
  kind: v.picklist(['person-generation', 'person-role']),
  state: v.picklist(['pending', 'blocked', 'completed', 'unbound']),
  view_ref: text,
  role_id: text,
  person_id: lenient(v.string()),
  display_name: text,
  creation_mode: creationMode,
  preparation_ref: lenient(v.string()),
  preparation_operation_key: lenient(v.string()),
  periods: lenient(readableEntries(usePeriodSchema)),
  receipt: lenient(v.union([roleReceipt, generationReceipt])),
  issue_code: lenient(v.string()),
  /** How the server rates the choice now. */
  binding_state: lenient(v.picklist(['current', 'unknown', 'superseded'])),
  current_bindings: v.exactOptional(v.unknown()),
  reuses_person: lenient(v.boolean()),
})
/** One thing that was done with a person: drawn anew, or given a role. */
export type PersonUse = v.InferOutput<typeof useSchema>
export const decodePersonUse = workbenchDecoder(useSchema)

const usesSchema = v.pipe(
  record({
    items: readableEntries(useSchema),
    /** Only newer servers tell it, and send no more than what still matters. */
    scope_revision: lenient(v.string()),
    more_generations: lenient(v.boolean()),
    next_generation_cursor: orNull(v.string()),
  }),
  // The server lists things in the order in which they were ordered. That is said here, and their places mean nothing any more.
  v.transform((list) => ({ ...list, sequence: list.items.map((use) => use.operation_key) })),
)
/** What was done with persons in this production. */
export type PersonEntrySummary = v.InferOutput<typeof usesSchema>
export const decodePersonUses = workbenchDecoder(usesSchema)

const inheritedSchema = record({
  source_result: sourceResult,
  source_requirement_id: text,
  media: mediaRef,
  definition: lenient(v.string()),
})
export type InheritedResult = v.InferOutput<typeof inheritedSchema>

const preparationSchema = record({
  preparation_ref: text,
  person_id: text,
  display_name: text,
  /** What the person has already. */
  current_periods: listOf(periodSchema),
  inherited_results: v.fallback(v.record(v.string(), inheritedSchema), {}),
  missing_periods: v.fallback(v.array(v.unknown()), []),
  /** There are some once the missing periods are drawn. */
  jobs: lenient(v.array(v.unknown())),
  composition_revision: v.fallback(v.number(), 0),
  base_library: orNull(versionRef),
})
/** A person made ready for one production. */
export type PersonPreparation = v.InferOutput<typeof preparationSchema>
export const decodePersonPreparation = workbenchDecoder(preparationSchema)

const viewPeriodSchema = record({
  period_id: text,
  label: text,
  definition: text,
  requirement_ids: texts,
  source_library: orNull(versionRef),
  source_result: orNull(sourceResult),
  media: v.array(mediaRef),
  /** The one picture that stands for the period. */
  shot_reference: lenient(record({ media: mediaRef })),
})
export type PersonViewPeriod = v.InferOutput<typeof viewPeriodSchema>

const viewSchema = record({
  view_ref: id,
  view_digest: lenient(v.string()),
  state: text,
  person_id: text,
  role_id: text,
  // One period too few would be another person: none is left out.
  periods: v.array(viewPeriodSchema),
  composition_revision: v.fallback(v.number(), 0),
  base_library: orNull(versionRef),
})
/** A person exactly as it will be confirmed. */
export type PersonUseView = v.InferOutput<typeof viewSchema>
export const decodePersonUseView = workbenchDecoder(viewSchema)
