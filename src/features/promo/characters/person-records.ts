import * as v from 'valibot'
import { lenient, lenientOrNull, listOrEmpty, readableEntries, textIfGiven, textOrEmpty } from '@/lib/decode'
import { creationMode, id, workbenchDecoder } from '../workbench/records/fields'

/** Keeps what it doesn't know, since records are compared whole. The type names only what is known. */
const record = <Entries extends v.ObjectEntries>(entries: Entries) =>
  v.looseObject(entries) as unknown as v.ObjectSchema<Entries, undefined>

const digits = v.pipe(v.union([v.string(), v.number()]), v.transform(String))
const texts = listOrEmpty(v.string())

const versionRef = record({ ref: v.string(), sha256: v.string() })
const mediaRef = record({
  media_version_ref: v.string(),
  sha256: v.string(),
  byte_count: digits,
  role: textIfGiven,
})
const sourceResult = record({ operation_key: v.string(), candidate_set_ref: v.string(), candidate_key: v.string() })

const periodSchema = record({
  period_id: id,
  /** As the story names the age, such as "青年时期". */
  label: textOrEmpty,
  definition: textOrEmpty,
  library_version: versionRef,
  media: listOrEmpty(mediaRef),
})
export type PersonPeriod = v.InferOutput<typeof periodSchema>

const personSchema = record({
  person_id: id,
  display_name: textOrEmpty,
  /** The address of its cover. */
  display_path: textIfGiven,
  base_media: listOrEmpty(mediaRef),
  periods: listOrEmpty(periodSchema),
  composition_ref: textIfGiven,
  composition_revision: v.fallback(v.number(), 0),
  base_library: lenientOrNull(versionRef),
})
/** Somebody in the creator's library, in all the ages there are pictures of. */
export type PersonRecord = v.InferOutput<typeof personSchema>
export const decodePerson = workbenchDecoder(personSchema)

const pageSchema = record({ items: readableEntries(personSchema), next_cursor: lenientOrNull(v.string()) })
export type PersonPage = v.InferOutput<typeof pageSchema>
export const decodePersonPage = workbenchDecoder(pageSchema)

const candidateSchema = record({
  candidate_set_ref: textOrEmpty,
  candidate_key: textOrEmpty,
  outputs: v.fallback(record({ image: lenient(mediaRef) }), { image: undefined }),
})
const runSchema = record({ state: textOrEmpty, issue_code: textIfGiven })

// A job that can't be read still counts as one: without it the person isn't whole.
const jobSchema = v.fallback(
  record({
    operation_key: textOrEmpty,
    requirement_id: textOrEmpty,
    period_id: textOrEmpty,
    description: textOrEmpty,
    state: textOrEmpty,
    run: lenient(runSchema),
    candidates: listOrEmpty(candidateSchema),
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
  composition_ref: textIfGiven,
  bindings: v.record(v.string(), bindingSchema),
})
export type PersonRoleReceipt = v.InferOutput<typeof roleReceipt>

const usePeriodSchema = record({ period_id: textOrEmpty, label: textOrEmpty, requirement_ids: texts })
const useSchema = record({
  operation_key: id,
  kind: v.picklist(['person-generation', 'person-role']),
  state: v.picklist(['pending', 'blocked', 'completed', 'unbound']),
  view_ref: textOrEmpty,
  role_id: textOrEmpty,
  person_id: textIfGiven,
  display_name: textOrEmpty,
  creation_mode: creationMode,
  preparation_ref: textIfGiven,
  preparation_operation_key: textIfGiven,
  periods: lenient(readableEntries(usePeriodSchema)),
  receipt: lenient(v.union([roleReceipt, generationReceipt])),
  issue_code: textIfGiven,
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
    scope_revision: textIfGiven,
    more_generations: lenient(v.boolean()),
    next_generation_cursor: lenientOrNull(v.string()),
  }),
  // The server lists things in the order in which they were ordered. That is said here, and their places mean nothing any more.
  v.transform((list) => ({ ...list, sequence: list.items.map((use) => use.operation_key) })),
)
/** What was done with persons in this production. */
export type PersonEntrySummary = v.InferOutput<typeof usesSchema>
export const decodePersonUses = workbenchDecoder(usesSchema)

const inheritedSchema = record({
  source_result: sourceResult,
  source_requirement_id: textOrEmpty,
  media: mediaRef,
  definition: textIfGiven,
})
export type InheritedResult = v.InferOutput<typeof inheritedSchema>

const preparationSchema = record({
  preparation_ref: textOrEmpty,
  person_id: textOrEmpty,
  display_name: textOrEmpty,
  /** What the person has already. */
  current_periods: listOrEmpty(periodSchema),
  inherited_results: v.fallback(v.record(v.string(), inheritedSchema), {}),
  missing_periods: v.fallback(v.array(v.unknown()), []),
  /** There are some once the missing periods are drawn. */
  jobs: lenient(v.array(v.unknown())),
  composition_revision: v.fallback(v.number(), 0),
  base_library: lenientOrNull(versionRef),
})
/** A person made ready for one production. */
export type PersonPreparation = v.InferOutput<typeof preparationSchema>
export const decodePersonPreparation = workbenchDecoder(preparationSchema)

const viewPeriodSchema = record({
  period_id: textOrEmpty,
  label: textOrEmpty,
  definition: textOrEmpty,
  requirement_ids: texts,
  source_library: lenientOrNull(versionRef),
  source_result: lenientOrNull(sourceResult),
  media: v.array(mediaRef),
  /** The one picture that stands for the period. */
  shot_reference: lenient(record({ media: mediaRef })),
})
export type PersonViewPeriod = v.InferOutput<typeof viewPeriodSchema>

const viewSchema = record({
  view_ref: id,
  view_digest: textIfGiven,
  state: textOrEmpty,
  person_id: textOrEmpty,
  role_id: textOrEmpty,
  // One period too few would be another person: none is left out.
  periods: v.array(viewPeriodSchema),
  composition_revision: v.fallback(v.number(), 0),
  base_library: lenientOrNull(versionRef),
})
/** A person exactly as it will be confirmed. */
export type PersonUseView = v.InferOutput<typeof viewSchema>
export const decodePersonUseView = workbenchDecoder(viewSchema)
