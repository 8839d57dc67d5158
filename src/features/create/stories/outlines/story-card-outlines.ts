/*
 * Derives what the page shows of one story from the account's story meta: its tab, the story
 * written from it, whether it may be ordered now and a hint about its material. The cards stay
 * undecoded in the list, and only the one asked for goes through its schema, so a broken card
 * elsewhere does no harm. Its job and its day choose the tab, while all jobs and the active story
 * choose the action.
 */
import * as v from 'valibot'
import { decode, lenient, lenientOrNull, listOrEmpty, textIfGiven, textOrEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { serverNowMs } from '@/platform/clock'

/**
 * Used twice in the card's schema: as the default for a missing structure and as the fallback for
 * one that can't be read.
 */
const NO_STRUCTURE = { opening: '', development: '', turn: '', resolution: '' }
const structureSchema = v.object({
  opening: textOrEmpty,
  development: textOrEmpty,
  turn: textOrEmpty,
  resolution: textOrEmpty,
})

/**
 * `createdAt` has no fallback, because the tab depends on it: a card without it fails to decode
 * instead of landing under a wrong day.
 */
const cardSchema = v.object({
  storyId: textOrEmpty,
  title: textOrEmpty,
  promise: textOrEmpty,
  structure: v.fallback(v.optional(structureSchema, NO_STRUCTURE), NO_STRUCTURE),
  createdAt: v.string(),
  updateAvailable: lenient(v.boolean()),
  materialBinding: textIfGiven,
  selectionStatus: textIfGiven,
  bindingMode: textIfGiven,
})

const jobSchema = v.object({ storyId: v.string(), status: textOrEmpty, novelId: textOrEmpty })

/** Somebody's stories, as far as their outlines need them. */
export const storyMetaSchema = v.object({
  activeStoryId: lenientOrNull(v.string()),
  stories: v.array(v.unknown()),
  storyCards: v.array(v.unknown()),
  generationJobs: listOrEmpty(jobSchema),
})

type StoryMeta = v.InferOutput<typeof storyMetaSchema>
type StoryCard = v.InferOutput<typeof cardSchema>

export interface StoryCardOutline {
  storyId: string
  title: string
  note: string
  tab: 'ready' | 'today' | 'pending'
  generatedAssetId: string | null
  /** "blocked": another story has its turn. */
  generateAction: 'generate' | 'generating' | 'blocked'
  generateBlocked: boolean
  selectionHint: string | null
  structure: StoryCard['structure']
  createdAt: string
}

/** The outline of one story; null when it has none. Of two cards the later one counts. Fails when that can't be read. */
export function findStoryOutline(
  meta: StoryMeta,
  storyId: string,
  now = new Date(serverNowMs()),
): StoryCardOutline | null {
  const { activeStoryId, generationJobs, storyCards } = meta
  // The entries are still unknown values here, so each has to prove an object before its `storyId`
  // is read.
  const found = storyCards.filter((one) => isObjectRecord(one) && one.storyId === storyId).at(-1)
  if (!found) return null
  const card = decode(cardSchema, found)
  // The last job of a story replaces its earlier ones, so a story that failed and is listed again
  // as running counts as running.
  const jobs = new Map(generationJobs.map((job) => [job.storyId, job]))
  const writtenIds = [...jobs.values()].filter(({ status }) => status === 'running').map(({ storyId }) => storyId)

  function actionOf(isDone: boolean): StoryCardOutline['generateAction'] {
    if (!isDone && writtenIds.includes(storyId)) return 'generating'
    // What was ordered once, and has failed, has had its turn already.
    const hasFailed = jobs.get(storyId)?.status === 'failed'
    // A failed job lifts the block by another active story, but not the one by another story being
    // written. With 's2' active and 's1' failed, 's1' may be generated; once 's2' has a running
    // job, it is blocked.
    const isOtherActive = Boolean(activeStoryId) && activeStoryId !== storyId && !hasFailed
    return isOtherActive || writtenIds.some((id) => id !== storyId) ? 'blocked' : 'generate'
  }

  const { title, promise, structure, createdAt } = card
  const job = jobs.get(storyId)
  // A `novelId` of blanks counts as none, and a job that is done without one doesn't make the card
  // 'ready'.
  const generatedAssetId = job?.novelId.trim() ? job.novelId : null
  const isDone = job?.status === 'done' && generatedAssetId !== null
  // The days are compared as text, so 2026-12-22T23:59:59.000Z is 'pending' at 01:00 UTC on the
  // 23rd. An offset in `createdAt` would not be converted.
  const tab = dayOf(createdAt) === dayOf(now.toISOString()) ? 'today' : 'pending'
  const generateAction = actionOf(isDone)
  return {
    storyId,
    title,
    note: promise,
    structure,
    createdAt,
    generatedAssetId,
    tab: isDone ? 'ready' : tab,
    generateAction,
    generateBlocked: generateAction === 'blocked',
    selectionHint: selectionHintOf(card),
  }
}

/** Days change at midnight UTC, here as on the server. */
const dayOf = (isoInstant: string): string => isoInstant.slice(0, 10)

function selectionHintOf({ updateAvailable, materialBinding, selectionStatus, bindingMode }: StoryCard): string | null {
  const isOld =
    materialBinding === 'legacy_unknown' || selectionStatus === 'needs_reconfirm' || bindingMode === 'legacy_unbound'
  // What doesn't apply is falsy and filtered out, so the dot stands only between two hints, and no
  // hints at all give null.
  const hints = [
    updateAvailable && '采访有更新；写作仍按已选版本。',
    isOld && '历史卡：生成前服务端可能要求确认当前材料。',
  ]
  return hints.filter(Boolean).join(' · ') || null
}
