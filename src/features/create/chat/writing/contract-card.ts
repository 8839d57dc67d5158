/*
 * Builds the card that asks for a yes before a story is written, and makes texts that show whether
 * the assets behind it have changed. `buildContractCard` gathers the lines in a fixed order and
 * adds the fingerprint. `confirmedAssetRefs` is stricter than the fingerprint: it needs an id and
 * a hash for all stages and gives null otherwise. `decodeAssetReadTarget` stands apart and checks
 * a value of unknown shape.
 */
import * as v from 'valibot'
import { decodeOrNull, filled } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { trimmedOr } from '@/lib/text-values'
import { assetStageOrder, hasBackgroundStage, isAssetConfirmed } from '../../project/asset-reading'
import { ASSET_STAGES, type CreationProject } from '../../project/creation-project'
import { backgroundLine, charactersLine, directionLine, methodLine, type ContractLine } from './contract-lines'

/** What a story will be written by, for its teller to say yes to. */
export interface ContractCard {
  storyId: string
  /** Tells whether somebody has put this very card away. */
  fingerprint: string
  title: string
  subtitle: string
  lines: ContractLine[]
  costHint: string | null
  reserveCostHint?: boolean
  declaration: string
  confirmLabel: string
  dismissLabel: string
  confirmDisabled?: boolean
}

interface ContractCost {
  costHint?: string | null
  /** The cost is still being asked for: its line keeps its room. */
  reserveCostHint?: boolean
}

/**
 * Any project yields a card, even one with nothing confirmed, whose lines then show fallback texts
 * or a count of zero.
 */
export function buildContractCard(
  project: CreationProject | null,
  { costHint, reserveCostHint }: ContractCost = {},
): ContractCard | null {
  if (!project) return null
  return {
    storyId: project.storyId,
    fingerprint: projectFingerprint(project),
    title: '你已具备生成故事的条件',
    subtitle: '确认后我就按这份约定写。',
    lines: [
      directionLine(project),
      ...(hasBackgroundStage(project) ? [backgroundLine(project)] : []),
      charactersLine(project),
      methodLine(project),
    ],
    costHint: costHint?.trim() || null,
    ...(reserveCostHint && { reserveCostHint }),
    declaration: '将按以上内容开始写作。',
    confirmLabel: '确认并开始写故事',
    dismissLabel: '先不写',
  }
}

export function projectFingerprint(project: CreationProject | null): string {
  // `isContractDismissed` answers false for an empty fingerprint, so no project doesn't count as a
  // card put away.
  if (!project) return ''
  // For story `s1`, a `direction` with hash `a` followed by a `method` without one gives
  // `s1|direction:a|method:`. A new hash changes the text, so a card that was put away before no
  // longer matches.
  const hashes = assetStageOrder(project).map((stage) => `${stage}:${project.assets[stage]?.confirmed?.hash ?? ''}`)
  return [project.storyId, ...hashes].join('|')
}

/**
 * The inner values may be of any type, because they just become part of one JSON text.
 */
const comboSchema = v.object({
  confirmedCombo: v.object({
    requestId: v.optional(v.unknown()),
    opinionSet: v.optional(v.object({ hash: v.optional(v.unknown()), version: v.optional(v.unknown()) })),
  }),
})

/** Names exactly what was confirmed; null while one of the five assets isn't. */
export function confirmedAssetRefs(project: CreationProject | null | undefined): string | null {
  if (!project) return null
  const refs = ASSET_STAGES.map((stage) => {
    const { id = '', hash = '' } = project.assets[stage]?.confirmed ?? {}
    // Being confirmed isn't enough: without a filled id and hash, the reference couldn't name one
    // exact revision.
    return isAssetConfirmed(project, stage) && v.is(filled, id) && v.is(filled, hash) ? [stage, id, hash] : null
  })
  if (refs.includes(null)) return null
  const combo = decodeOrNull(comboSchema, project.outlineDiscussion)?.confirmedCombo
  // Missing values become null and keep their places, so a project without a combo ends in
  // `null,null,null` after its references.
  const { hash = null, version = null } = combo?.opinionSet ?? {}
  return JSON.stringify([refs, combo?.requestId ?? null, hash, version])
}

/** The asset that somebody looked at last. */
export interface AssetReadTarget {
  storyId: string
  stage: (typeof ASSET_STAGES)[number]
  chapterId?: string
}

export function decodeAssetReadTarget(value: unknown, expectedStoryId?: string): AssetReadTarget | null {
  if (!isObjectRecord(value)) return null
  const storyId = trimmedOr(value.storyId)
  const stage = ASSET_STAGES.find((known) => known === value.stage)
  // Without an expected id, any story fits.
  const isExpected = expectedStoryId === undefined || expectedStoryId.trim() === storyId
  if (!storyId || !stage || !isExpected) return null
  // A chapter belongs to the outline alone. With another stage it is dropped, and the target stays
  // valid.
  const chapterId = stage === 'outline' ? trimmedOr(value.chapterId) : ''
  return { storyId, stage, ...(chapterId && { chapterId }) }
}
