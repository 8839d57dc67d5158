import * as v from 'valibot'
import {
  decode,
  decodeOrNull,
  filledTrimmed,
  lenient,
  lenientOrNull,
  listOrEmpty,
  nonEmpty,
  textIfGiven,
  textOrEmpty,
  trimmedOrEmpty,
} from '@/lib/decode'

/** What a story grows through, in this order. Projects of the older flow have no background. */
export const ASSET_STAGES = ['direction', 'background', 'characters', 'method', 'outline'] as const
export type AssetStage = (typeof ASSET_STAGES)[number]

export const ASSET_CARD_TITLES: Readonly<Record<AssetStage, string>> = {
  direction: '故事方向卡',
  background: '故事背景卡',
  characters: '人物侧写概要卡',
  method: '创作方式卡',
  outline: '大纲',
}

// The server's record is read field by field: what is missing or of another type is empty. Members that are not named
// here are kept as they were sent.
const record = v.fallback(v.optional(v.record(v.string(), v.unknown()), {}), {})
const texts = listOrEmpty(filledTrimmed)
const stage = lenient(v.picklist(ASSET_STAGES))

const revisionSchema = v.looseObject({
  id: textOrEmpty,
  hash: textOrEmpty,
  content: record,
  script: textOrEmpty,
  scriptHash: textOrEmpty,
})
export type AssetRevision = v.InferOutput<typeof revisionSchema>

const revision = lenientOrNull(revisionSchema)
const assetSchema = v.looseObject({
  status: v.fallback(v.picklist(['missing', 'draft', 'confirmed', 'needs_review']), 'missing'),
  draft: revision,
  confirmed: revision,
  chapterHashes: record,
  confirmedChapters: record,
})
export type StoryAsset = v.InferOutput<typeof assetSchema>

const reviewItemSchema = v.looseObject({
  id: textOrEmpty,
  stage: v.picklist(ASSET_STAGES),
  status: textOrEmpty,
  assetRevisionId: textOrEmpty,
  assetHash: textOrEmpty,
  script: textOrEmpty,
  scriptHash: textOrEmpty,
  target: v.optional(v.unknown()),
  unavailableReason: textIfGiven,
})
export type ReviewItem = v.InferOutput<typeof reviewItemSchema>

const asset = lenient(assetSchema)
const assetsSchema = v.object({
  direction: asset,
  background: asset,
  characters: asset,
  method: asset,
  outline: asset,
})
const NO_ASSETS: v.InferOutput<typeof assetsSchema> = {}

const projectSchema = v.looseObject({
  storyId: nonEmpty,
  ownerUserId: textOrEmpty,
  sessionId: textOrEmpty,
  version: v.fallback(v.optional(v.number(), 0), 0),
  executionPath: textOrEmpty,
  assetFlow: textOrEmpty,
  updatedAt: textOrEmpty,
  /** The finished story that this one is another version of. */
  rewriteOf: lenient(v.looseObject({ storyId: textOrEmpty })),
  assets: v.fallback(v.optional(assetsSchema, NO_ASSETS), NO_ASSETS),
  readiness: v.fallback(
    v.looseObject({
      ready: v.fallback(v.boolean(), false),
      blockers: texts,
      materialHash: textOrEmpty,
      sceneMaterials: record,
    }),
    { ready: false, blockers: [], materialHash: '', sceneMaterials: {} },
  ),
  generation: lenient(
    v.looseObject({
      /** The command that has begun it. */
      requestId: textOrEmpty,
      status: textOrEmpty,
      stage,
      error: lenient(v.object({ code: textOrEmpty, message: textOrEmpty })),
      reviewAssetRevisionId: textOrEmpty,
    }),
  ),
  focus: v.fallback(v.looseObject({ mode: textOrEmpty, stage, chapterId: textIfGiven }), { mode: 'interview' }),
  reviewLedger: lenient(v.looseObject({ granularity: textIfGiven, items: listOrEmpty(reviewItemSchema) })),
  currentReviewItem: lenient(v.looseObject({ id: textOrEmpty })),
  directionDiscussion: lenient(
    v.looseObject({ assessedRevisionHash: textOrEmpty, blockers: listOrEmpty(v.unknown()) }),
  ),
})

const chaptersSchema = listOrEmpty(v.object({ id: trimmedOrEmpty, title: trimmedOrEmpty }))

/** All that the server keeps of a story in the making. */
export type CreationProject = v.InferOutput<typeof projectSchema>

/** Null when the value names no story. */
export const decodeCreationProject = (value: unknown): CreationProject | null => decodeOrNull(projectSchema, value)

/** The revision that is being worked on. */
export function workingRevision(project: CreationProject, assetStage: AssetStage): AssetRevision | null {
  const { draft = null, confirmed = null } = project.assets[assetStage] ?? {}
  return draft ?? confirmed
}

/** The chapters as the outline names them; a title that isn't there yet is "". */
export function outlineChapters(project: CreationProject): { id: string; title: string }[] {
  const chapters = workingRevision(project, 'outline')?.content.chapters
  return decode(chaptersSchema, chapters).map(({ id, title }, index) => ({
    id: id || `chapter-${index + 1}`,
    title,
  }))
}
