import * as v from 'valibot'
import { lenient, lenientOrNull, listOrEmpty, textIfGiven, textOrEmpty } from '@/lib/decode'

const NO_STRUCTURE = { opening: '', development: '', turn: '', resolution: '' }
const structureSchema = v.object({
  opening: textOrEmpty,
  development: textOrEmpty,
  turn: textOrEmpty,
  resolution: textOrEmpty,
})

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
  storyCards: v.array(cardSchema),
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

/** The outlines of all stories, the newest first. Of two cards for one story the later one counts. */
export function buildStoryCardOutlines(meta: StoryMeta, now = new Date()): StoryCardOutline[] {
  const { activeStoryId, generationJobs } = meta
  const today = dayOf(now.toISOString())
  const jobs = new Map(generationJobs.map((job) => [job.storyId, job]))
  const cards = new Map(meta.storyCards.map((card) => [card.storyId, card]))
  const writtenIds = [...jobs.values()].filter(({ status }) => status === 'running').map(({ storyId }) => storyId)

  function actionOf(storyId: string, isDone: boolean): StoryCardOutline['generateAction'] {
    if (!isDone && writtenIds.includes(storyId)) return 'generating'
    // What was ordered once, and has failed, has had its turn already.
    const hasFailed = jobs.get(storyId)?.status === 'failed'
    const isOtherActive = Boolean(activeStoryId) && activeStoryId !== storyId && !hasFailed
    return isOtherActive || writtenIds.some((id) => id !== storyId) ? 'blocked' : 'generate'
  }

  function outlineOf(card: StoryCard): StoryCardOutline {
    const { storyId, title, promise, structure, createdAt } = card
    const job = jobs.get(storyId)
    const generatedAssetId = job?.novelId.trim() ? job.novelId : null
    const isDone = job?.status === 'done' && generatedAssetId !== null
    const tab = dayOf(createdAt) === today ? 'today' : 'pending'
    const generateAction = actionOf(storyId, isDone)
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

  return [...cards.values()].sort((one, other) => other.createdAt.localeCompare(one.createdAt)).map(outlineOf)
}

/** Days change at midnight UTC, here as on the server. */
const dayOf = (isoInstant: string): string => isoInstant.slice(0, 10)

function selectionHintOf({ updateAvailable, materialBinding, selectionStatus, bindingMode }: StoryCard): string | null {
  const isOld =
    materialBinding === 'legacy_unknown' || selectionStatus === 'needs_reconfirm' || bindingMode === 'legacy_unbound'
  const hints = [
    updateAvailable && '采访有更新；写作仍按已选版本。',
    isOld && '历史卡：生成前服务端可能要求确认当前材料。',
  ]
  return hints.filter(Boolean).join(' · ') || null
}
