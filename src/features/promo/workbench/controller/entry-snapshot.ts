/*
 * Turns the reply for opening a production into one of three typed snapshots, told apart by
 * schema_version. readEntrySnapshot first checks the fields that the versions share, then decodes
 * the parts that belong to the version at hand, and throws workbenchDataError when version, mode
 * or display don't fit what was asked for. The workspace goes through the caller's
 * observeWorkspace, and an embedded display through readDisplay, which holds it against the
 * request.
 */
import * as v from 'valibot'
import { sha256Digest } from '@/lib/decode'
import type { PromoEntryDisplay } from '../api/endpoints'
import {
  assetUseSchema,
  decodePromoCandidatePage,
  type PromoAssetUse,
  type PromoCandidatePage,
} from '../records/asset-use'
import { flag, id, listOf, orNull, workbenchDecoder } from '../records/fields'
import { decodePromoPersonPage, decodePromoPersonUses } from '../records/preparation-snapshot'
import { decodePromoResumeEntry, type PromoResumeEntry, type PromoWorkspace } from '../records/promo-workspace'
import { workbenchDataError } from '../workbench-error'

type PersonPage = ReturnType<typeof decodePromoPersonPage>
type PersonUses = ReturnType<typeof decodePromoPersonUses>

export type PromoEntryMode = 'assets' | 'resume'
export type PromoEntryContents =
  | {
      kind: 'person'
      persons: PersonPage
      person_entry: {
        scope_revision: string
        items: PersonUses
        more_generations: boolean
        next_generation_cursor: string | null
      }
    }
  | { kind: 'candidates'; requirement_id: string; page: PromoCandidatePage }

interface Common {
  scope_revision: string
  uses: { items: PromoAssetUse[] }
}

/** All that the wizard needs to open the assets of a production, in one reading. */
export type PromoEntrySnapshot =
  | (Common & { schema_version: 'promo-workbench-resume.v1'; resume: PromoResumeEntry })
  | (Common & {
      schema_version: 'promo-workbench-entry.v2'
      workspace: PromoWorkspace
      /**
       * Present only when it is true; readEntrySnapshot leaves the key out otherwise.
       */
      assets_only?: true
      display?: PromoEntryContents
    })
  | (Common & {
      schema_version: 'promo-workbench-entry.v1'
      workspace: PromoWorkspace
      persons: PersonPage
      person_uses: { items: PersonUses }
    })

/**
 * Lets a missing part or one of whatever shape through: which parts matter depends on
 * schema_version, so they are decoded later, in the branch that needs them.
 */
const anything = v.optional(v.unknown())
/**
 * Unknown keys survive this step, but readEntrySnapshot picks its fields by name, so they go no
 * further. assets_only may be missing; if the key is there, it must be true, and false is refused.
 */
const commonSchema = v.looseObject({
  schema_version: v.string(),
  scope_revision: sha256Digest,
  uses: v.object({ items: listOf(assetUseSchema, 2000) }),
  assets_only: v.exactOptional(v.literal(true)),
  workspace: anything,
  resume: anything,
  display: anything,
  persons: anything,
  person_uses: anything,
})

const personEntrySchema = v.object({
  scope_revision: sha256Digest,
  items: v.unknown(),
  more_generations: flag,
  next_generation_cursor: orNull(id),
})
const displaySchema = v.variant('kind', [
  v.object({ kind: v.literal('person'), persons: v.unknown(), person_entry: personEntrySchema }),
  v.object({ kind: v.literal('candidates'), requirement_id: id, page: v.unknown() }),
])

function readDisplay(
  sent: unknown,
  wanted: PromoEntryDisplay | undefined,
  scopeRevision: string,
): PromoEntryContents | undefined {
  // A reply without a display is accepted even when one was wanted.
  if (sent === undefined || sent === null) return undefined
  const display = workbenchDecoder(displaySchema)(sent)
  if (display.kind === 'person') {
    const { persons, person_entry: entry } = display
    // The entry must carry the same scope_revision as the snapshot around it, or the two would
    // describe different scopes.
    if (wanted?.kind !== 'person' || entry.scope_revision !== scopeRevision) throw workbenchDataError()
    return {
      kind: 'person',
      persons: decodePromoPersonPage(persons, 4),
      person_entry: { ...entry, items: decodePromoPersonUses(entry.items) },
    }
  }
  const page = decodePromoCandidatePage(display.page)
  const isWanted = wanted?.kind === 'candidates' && wanted.requirementId === display.requirement_id
  // When candidates of requirement a were wanted, a page for b is refused. So is a page of 5
  // items, as 4 is the most.
  if (!isWanted || page.items.length > 4) throw workbenchDataError()
  return { ...display, page }
}

export function readEntrySnapshot(
  reply: unknown,
  { display: wanted, mode }: { display?: PromoEntryDisplay; mode?: PromoEntryMode },
  observeWorkspace: (sent: unknown) => PromoWorkspace,
): PromoEntrySnapshot {
  const sent = workbenchDecoder(commonSchema)(reply)
  const { scope_revision, uses, schema_version: schema, assets_only: isAssetsOnly } = sent
  const common = { scope_revision, uses }
  if (schema === 'promo-workbench-resume.v1') {
    // A resume reply is taken in resume mode only, but that mode takes the two entry versions as
    // well.
    if (mode !== 'resume') throw workbenchDataError()
    return { ...common, schema_version: schema, resume: decodePromoResumeEntry(sent.resume) }
  }
  const mayBeAssetsOnly =
    schema === 'promo-workbench-entry.v2' && (mode === 'assets' || (mode === 'resume' && wanted?.kind === 'person'))
  // In resume mode assets_only is allowed when a person display was wanted, and refused when
  // candidates were. In assets mode it is allowed whatever was wanted. With a v1 reply it is
  // refused in each mode.
  if (isAssetsOnly && !mayBeAssetsOnly) throw workbenchDataError()
  // Called after the checks of mode and assets_only, so what these refuse never reaches the
  // callback. The resume branch doesn't call it at all.
  const workspace = observeWorkspace(sent.workspace)
  if (schema === 'promo-workbench-entry.v2') {
    const display = readDisplay(sent.display, wanted, scope_revision)
    return {
      ...common,
      schema_version: schema,
      workspace,
      ...(isAssetsOnly && { assets_only: isAssetsOnly }),
      ...(display && { display }),
    }
  }
  // Every other version ends here, so what follows can count on v1.
  if (schema !== 'promo-workbench-entry.v1') throw workbenchDataError()
  const { items } = workbenchDecoder(v.object({ items: v.unknown() }))(sent.person_uses)
  return {
    ...common,
    schema_version: schema,
    workspace,
    persons: decodePromoPersonPage(sent.persons, 20),
    person_uses: { items: decodePromoPersonUses(items) },
  }
}
