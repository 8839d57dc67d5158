import { isObjectRecord } from '@/lib/object-record'
import { isGenerationBusy } from './asset-reading'
import {
  ASSET_STAGES,
  workingRevision,
  type AssetStage,
  type CreationProject,
  type ReviewItem,
} from './creation-project'

/** What somebody confirms, or talks about, when a story is gone through item by item. */
export interface ReviewSnapshot {
  storyId: string
  /** The version of the project. */
  expectedVersion: number
  itemId: string
  stage: AssetStage
  assetRevisionId: string
  assetHash: string
  script: string
  scriptHash: string
}

const SNAPSHOT_TEXTS = ['storyId', 'itemId', 'assetRevisionId', 'assetHash', 'script', 'scriptHash']

export function isReviewSnapshot(value: unknown): value is ReviewSnapshot {
  if (!isObjectRecord(value)) return false
  const { stage, expectedVersion } = value
  return (
    SNAPSHOT_TEXTS.every((name) => typeof value[name] === 'string' && value[name].trim()) &&
    ASSET_STAGES.some((known) => known === stage) &&
    typeof expectedVersion === 'number' &&
    Number.isInteger(expectedVersion) &&
    expectedVersion >= 0
  )
}

/** The item to go through next: the server's choice, else the first open one, if possible of the present stage. */
export function activeReviewItem(project: CreationProject | null | undefined): ReviewItem | null {
  const items = project?.reviewLedger?.items ?? []
  const chosen = items.find(({ id }) => id === project?.currentReviewItem?.id)
  if (chosen) return chosen
  const ofStage = items.filter(({ stage }) => stage === project?.focus.stage)
  const candidates = ofStage.length > 0 ? ofStage : items
  return candidates.find(({ status }) => status !== 'confirmed' && status !== 'skipped') ?? null
}

/** What is confirmed with an item; null while it can't be. */
export function reviewConfirmSnapshot(
  project: CreationProject | null | undefined,
  item: ReviewItem | null | undefined,
): ReviewSnapshot | null {
  if (!project || item?.status !== 'draft' || item.unavailableReason || isGenerationBusy(project)) return null
  const revision = workingRevision(project, item.stage)
  const discussion = item.stage === 'direction' ? project.directionDiscussion : undefined
  if (discussion && (discussion.assessedRevisionHash !== revision?.hash || discussion.blockers.length > 0)) return null
  const { stage, assetRevisionId, assetHash, script, scriptHash } = item
  const isOfRevision = revision?.id === assetRevisionId && revision.hash === assetHash
  // A part of an asset has words of its own.
  const isWhole = revision?.script === script && revision.scriptHash === scriptHash
  if (!isOfRevision || !script.trim() || !scriptHash || !(item.target || isWhole)) return null
  const { storyId, version: expectedVersion } = project
  return { storyId, expectedVersion, itemId: item.id, stage, assetRevisionId, assetHash, script, scriptHash }
}

export function reviewProgress({ reviewLedger }: CreationProject): { confirmed: number; total: number } {
  const items = reviewLedger?.items ?? []
  return { confirmed: items.filter(({ status }) => status === 'confirmed').length, total: items.length }
}

export const reviewMetricDetail = ({ storyId, reviewLedger }: CreationProject) => ({
  granularity: reviewLedger?.granularity ?? 'asset',
  itemCount: reviewLedger?.items.length ?? 0,
  reviewId: `${storyId}:${(reviewLedger?.items ?? []).map(({ id }) => id).join('|')}`,
})

const CONFIRM_ITEM_PHRASES = ['确认这条', '确认这一条', '确认这个概括']

/** Whether somebody says yes to the summary that stands in the chat. */
export const isConfirmItemText = (text: string): boolean =>
  CONFIRM_ITEM_PHRASES.includes(text.replace(/\s/g, '').replace(/[。！？!?.,，、]+$/, ''))

export interface ReviewMessage {
  id: string
  role: 'assistant'
  content: string
  /** In epoch milliseconds. */
  timestamp: number
}

/** The summary to confirm as a message, for chats in which the server has not said it. None or one. */
export function reviewMessages(project: CreationProject | null | undefined, lastTimestamp: number): ReviewMessage[] {
  const item = activeReviewItem(project)
  if (!project || !item || item.unavailableReason || !item.script.trim() || !item.scriptHash) return []
  const revision = workingRevision(project, item.stage)
  if (!revision || revision.id !== item.assetRevisionId || revision.hash !== item.assetHash) return []
  const id = ['creation-review', project.storyId, item.id, item.assetRevisionId, item.scriptHash].join(':')
  const updatedAt = Date.parse(project.updatedAt) || 0
  return [{ id, role: 'assistant', content: item.script, timestamp: Math.max(lastTimestamp + 1, updatedAt) }]
}
