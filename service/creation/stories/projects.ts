/*
 * Keeps a story's project: its assets by stage, their drafts and confirmed revisions, its
 * readiness and, for reviewed stories, a ledger of summaries to confirm. Work that takes time is
 * only noted on the story with a due time, and settledProject carries it out on the first read
 * after that. Drafting and confirming don't raise the version themselves; callers finish with
 * change, which also rebuilds the ledger. Confirmations are kept on the story, so they outlive
 * each rebuild.
 */
import { randomUUID } from 'node:crypto'
import {
  ASSET_STAGES,
  workingRevision,
  type AssetRevision,
  type AssetStage,
  type CreationProject,
  type ReviewItem,
} from '@/features/create/project/creation-project'
import type { CreationNotice } from '@/features/create/chat/api/creation-notices'
import { writeAsset } from './asset-contents'
import { hashOf, type Story } from './story-world'

export const NATIVE_PATH = 'native_direction_v1'
/**
 * Copied only at its top level, so the list of blockers is shared by all projects that wait for an
 * assessment. Replace a project's readiness as a whole; don't push into it.
 */
const NOT_ASSESSED = { ready: false, blockers: ['readiness_not_assessed'], materialHash: '', sceneMaterials: {} }

export function createProject(story: Story, executionPath: string): CreationProject {
  // Each stage gets its own copy, but the two empty records inside are shared between the stages.
  // They have to be replaced, as putDraft does, and not written into.
  const missing = { status: 'missing' as const, draft: null, confirmed: null, chapterHashes: {}, confirmedChapters: {} }
  const project: CreationProject = {
    storyId: story.storyId,
    ownerUserId: story.ownerId,
    sessionId: story.chatId,
    version: 1,
    executionPath,
    assetFlow: 'five_assets',
    updatedAt: new Date().toISOString(),
    assets: Object.fromEntries(ASSET_STAGES.map((stage) => [stage, { ...missing }])),
    readiness: { ready: false, blockers: ['direction_not_confirmed'], materialHash: '', sceneMaterials: {} },
    focus: { mode: 'interview', stage: 'direction' },
    ...(story.isReviewed && { reviewLedger: { granularity: 'asset', items: [] } }),
  }
  story.project = project
  return project
}

/** The project as it stands by now: what was being made may have come to its end. */
export function settledProject(story: Story, nowMs = Date.now()): CreationProject | null {
  const { project, making, assessedAtMs } = story
  if (!project) return null
  if (making && making.dueAtMs <= nowMs) {
    // Removed before the draft is written, so a later read doesn't make the asset a second time.
    delete story.making
    const revision = putDraft(story, project, making.stage)
    project.generation = {
      status: 'completed',
      stage: making.stage,
      requestId: making.requestId,
      error: undefined,
      reviewAssetRevisionId: '',
    }
    notify(story, 'asset_generated', making.stage, making.requestId, revision.hash)
    change(story, project)
  }
  // Comes after the draft above, so if both are due in one read, the outline's hash is taken with
  // the new draft in place. The version then grows by two.
  if (assessedAtMs !== undefined && assessedAtMs <= nowMs) {
    delete story.assessedAtMs
    const outlineHash = workingRevision(project, 'outline')?.hash
    project.readiness = {
      ready: true,
      blockers: [],
      sceneMaterials: {},
      materialHash: hashOf(story.telling),
      outlineHash,
    }
    change(story, project)
  }
  return project
}

/**
 * Call it after the assets or the focus were altered: the ledger is derived from them here and
 * would otherwise show the former state.
 */
export function change(story: Story, project: CreationProject): void {
  project.version += 1
  project.updatedAt = new Date().toISOString()
  if (project.reviewLedger) refreshLedger(story, project)
}

/** Writes an asset anew. A script that is still to be summed up is missing. */
export function putDraft(
  story: Story,
  project: CreationProject,
  stage: AssetStage,
  selectedOptionId?: string,
): AssetRevision {
  const written = writeAsset[stage](story.telling, story.remarks[stage] ?? [], selectedOptionId)
  // Only the background of a reviewed story starts without a script; sumUp adds it later. Its hash
  // stays empty as well, and the ledger reports script_missing until then.
  const isSummedUp = !(story.isReviewed && stage === 'background')
  const script = isSummedUp ? written.script : ''
  const revision: AssetRevision = {
    id: `${stage}-${randomUUID().slice(0, 8)}`,
    hash: hashOf(written.content),
    content: written.content,
    script,
    scriptHash: script && hashOf(script),
  }
  const asset = project.assets[stage]
  if (!asset) throw new Error(`A story without ${stage}`)
  // An earlier confirmed revision stays beside the new draft until that one is confirmed.
  asset.draft = revision
  asset.status = 'draft'
  if (stage === 'outline') {
    const { chapters } = written.content
    const listed = Array.isArray(chapters) ? (chapters as { id: string }[]) : []
    // Hashing each chapter by itself shows which ones differ between two outlines, where the hash
    // of the whole only shows that something does.
    asset.chapterHashes = Object.fromEntries(listed.map((chapter) => [chapter.id, hashOf(chapter)]))
  }
  return revision
}

export function confirmAsset(story: Story, project: CreationProject, stage: AssetStage, requestId: string): void {
  const asset = project.assets[stage]
  // Without a draft the revision already confirmed is taken again, which changes nothing in it but
  // still sends a notice. A stage with neither is passed over silently.
  const revision = asset?.draft ?? asset?.confirmed
  if (!asset || !revision) return
  Object.assign(asset, { status: 'confirmed', confirmed: revision, draft: null })
  notify(story, 'asset_confirmed', stage, requestId, revision.hash)
}

/** The outline is held against what was told, which takes a moment. */
export function assessReadiness(story: Story, project: CreationProject, durationMs: number): void {
  project.readiness = { ...NOT_ASSESSED }
  // Settled by the first settledProject call at or after this time. Assessing again before then
  // moves the time and doesn't add a second assessment.
  story.assessedAtMs = Date.now() + durationMs
}

export function notify(
  story: Story,
  kind: CreationNotice['kind'],
  stage: AssetStage,
  operationId: string,
  resultHash: string,
  chapterId?: string,
): void {
  story.notices.push({
    noticeId: randomUUID(),
    operationId,
    storyId: story.storyId,
    kind,
    stage,
    resultHash,
    ...(chapterId && { chapterId }),
    createdAt: new Date().toISOString(),
  })
}

/**
 * The script's hash is part of the key, so a yes holds for that exact wording. A rewritten summary
 * has to be confirmed again, while a new revision with the same summary stays confirmed.
 */
const itemKey = ({ id, scriptHash }: Pick<ReviewItem, 'id' | 'scriptHash'>): string => `${id} ${scriptHash}`

function refreshLedger(story: Story, project: CreationProject): void {
  const items = ASSET_STAGES.flatMap((stage) => itemsOf(project, stage))
  for (const item of items) if (story.confirmedItems.has(itemKey(item))) item.status = 'confirmed'
  project.reviewLedger = { granularity: 'asset', items }
  // The first open summary of the stage in focus; when all are confirmed, the current item becomes
  // undefined.
  const next = items.find(({ stage, status }) => stage === project.focus.stage && status !== 'confirmed')
  project.currentReviewItem = next && { id: next.id }
}

/** One summary for each asset, and one for each chapter of the outline. */
function itemsOf(project: CreationProject, stage: AssetStage): ReviewItem[] {
  const revision = workingRevision(project, stage)
  if (!revision) return []
  const { id: assetRevisionId, hash: assetHash, script, scriptHash, content } = revision
  const whole = { stage, status: 'draft', assetRevisionId, assetHash }
  if (stage !== 'outline') {
    const reason = script ? {} : { unavailableReason: 'script_missing' }
    return [{ ...whole, id: `${stage}-summary`, script, scriptHash, ...reason }]
  }
  const chapters = content.chapters as { id: string; title: string; synopsis: string }[]
  return chapters.map((chapter, index) => {
    // The number is part of the hashed text: a chapter that moves from second to third place gets
    // another summary and needs a new yes, though its id stays.
    const summary = `第${index + 1}章《${chapter.title}》：${chapter.synopsis}`
    const target = { kind: 'chapter', chapterId: chapter.id }
    return { ...whole, id: `outline-${chapter.id}`, script: summary, scriptHash: hashOf(summary), target }
  })
}

/** Confirms one summary; with its last one, the asset is confirmed. */
export function confirmItem(story: Story, project: CreationProject, item: ReviewItem, requestId: string): void {
  story.confirmedItems.add(itemKey(item))
  // The item must be the very object in the project's ledger, because the check below reads the
  // status there. Of three chapters, the third yes confirms the outline. With no ledger the list
  // is empty, every holds, and the asset is confirmed at once.
  item.status = 'confirmed'
  const ofStage = project.reviewLedger?.items.filter(({ stage }) => stage === item.stage) ?? []
  if (ofStage.every(({ status }) => status === 'confirmed')) confirmAsset(story, project, item.stage, requestId)
}

export function sumUp(story: Story, project: CreationProject, stage: AssetStage): void {
  const revision = workingRevision(project, stage)
  if (!revision) return
  // Fills in the script on the same revision; its id, content and content hash stay. The new
  // script hash gives the item another key, which reaches the ledger with the next change.
  revision.script = writeAsset[stage](story.telling, story.remarks[stage] ?? []).script
  revision.scriptHash = hashOf(revision.script)
}
