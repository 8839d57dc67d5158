/*
 * Turns the commands a client sends about a story into changes of its project, and answers with
 * the project and its notices. A command passes a fixed chain of checks, then carryOut changes the
 * story in place, and only after that is its request id kept in answeredCommands. Later commands
 * and the receipt route read that set, so a client whose answer got lost can learn whether its
 * command was carried out. A refusal is thrown, which ends the chain before the id is kept.
 */
import * as v from 'valibot'
import { ASSET_STAGES, workingRevision, type CreationProject } from '@/features/create/project/creation-project'
import { nonEmpty } from '@/lib/decode'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, ROOT, type CreationCall } from '../creation-call'
import {
  assessReadiness,
  change,
  confirmAsset,
  confirmItem,
  NATIVE_PATH,
  notify,
  putDraft,
  settledProject,
  sumUp,
} from './projects'
import { saySummary } from './review-words'
import { storiesOf, type Story } from './story-world'

/**
 * Multiplied by the world's pace before use: at a pace of 0.5 an asset is due after 2000 ms.
 */
const ASSET_TAKES_MS = 4000
const ASSESSMENT_TAKES_MS = 4000

/**
 * A field left out reads as an empty string, so the checks below treat missing and empty alike.
 */
const text = v.optional(v.string(), '')
const commandSchema = v.object({
  requestId: nonEmpty,
  expectedVersion: v.number(),
  action: v.string(),
  stage: v.picklist(ASSET_STAGES),
  chapterId: v.optional(v.string()),
  reviewedHash: text,
  methodId: text,
  itemId: text,
  assetRevisionId: text,
})
type Command = v.InferOutput<typeof commandSchema>

/**
 * A story of someone else gets the same 404 as one that doesn't exist, so the answer doesn't
 * reveal that the id is taken.
 */
export function requireOwnStory({ creation, account, params }: CreationCall): Story {
  const story = storiesOf(creation).stories.get(decodeURIComponent(params.storyId ?? ''))
  if (story?.ownerId !== account.userId) throw new Refusal(404, 'creation_story_not_found', '故事不存在')
  return story
}

const changed = (): Refusal => new Refusal(409, 'creation_assets_conflict', '内容已有更新，请重新查看')

function runCommand(call: CreationCall): Response {
  const story = requireOwnStory(call)
  const order = v.safeParse(commandSchema, call.body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const project = settledProject(story)
  if (!project) throw new Refusal(409, 'creation_project_missing', '故事方向还没有确认')
  const command = order.output
  // This comes before the version check, so a command sent again with its old expectedVersion gets
  // the present project instead of a conflict.
  if (story.answeredCommands.has(command.requestId)) {
    return success({ project, notices: story.notices, replayed: true })
  }
  if (project.executionPath === NATIVE_PATH) throw new Refusal(409, 'creation_native_path', '这个故事在对话里确认')
  // A summary is judged by itself: other changes of the story don't matter to it.
  if (command.action !== 'confirm_item' && command.expectedVersion !== project.version) throw changed()
  // If this throws, the request id stays unknown and the client may send the same command again
  // under it.
  carryOut(story, project, command, call.creation.pace)
  story.answeredCommands.add(command.requestId)
  change(story, project)
  saySummary(call.creation, story)
  return success({ project, notices: story.notices })
}

function carryOut(story: Story, project: CreationProject, command: Command, pace: number): void {
  const { requestId, action, stage, chapterId } = command
  switch (action) {
    case 'enter':
    case 'revise':
    case 'discuss':
      // While story.making is set a second order is refused, so the stage and due time of the
      // running one aren't overwritten.
      if (story.making) throw new Refusal(409, 'creation_generation_running', '正在整理，请稍候')
      story.making = { stage, requestId, dueAtMs: Date.now() + ASSET_TAKES_MS * pace }
      project.focus = { mode: 'creation', stage }
      project.generation = { status: 'running', stage, requestId, error: undefined, reviewAssetRevisionId: '' }
      return
    case 'resume':
      project.focus = { mode: 'creation', stage, ...(chapterId && { chapterId }) }
      return
    case 'pause':
      project.focus = { mode: 'interview', stage }
      return
    case 'select_method':
      putDraft(story, project, 'method', command.methodId)
      return
    case 'confirm':
      // The hash is checked before anything changes, so a refused confirmation leaves the asset as
      // it was.
      requireReviewed(workingRevision(project, stage)?.hash, command.reviewedHash)
      confirmAsset(story, project, stage, requestId)
      if (stage === 'outline') assessReadiness(story, project, ASSESSMENT_TAKES_MS * pace)
      return
    case 'confirm_chapter':
      confirmChapter(story, project, command)
      return
    case 'assess_readiness':
      assessReadiness(story, project, ASSESSMENT_TAKES_MS * pace)
      return
    case 'prepare_review':
      sumUp(story, project, stage)
      return
    case 'confirm_item':
      confirmSummary(story, project, command, pace)
      return
    default:
      throw new Refusal(400, 'validation_error', `Unknown action ${action}`)
  }
}

/**
 * Without a hash there is nothing to confirm, so that is refused. An empty reviewedHash skips the
 * comparison; one that was sent must match exactly.
 */
function requireReviewed(hash: unknown, reviewedHash: string): void {
  if (!hash || (reviewedHash && hash !== reviewedHash)) throw changed()
}

function confirmChapter(story: Story, project: CreationProject, command: Command): void {
  const { outline } = project.assets
  const { requestId, chapterId = '', reviewedHash } = command
  // An unknown chapter, or a project without an outline, gives undefined here, which
  // requireReviewed refuses.
  const hash = outline?.chapterHashes[chapterId]
  requireReviewed(hash, reviewedHash)
  if (outline) outline.confirmedChapters = { ...outline.confirmedChapters, [chapterId]: hash }
  notify(story, 'chapter_confirmed', 'outline', requestId, String(hash), chapterId)
}

function confirmSummary(story: Story, project: CreationProject, command: Command, pace: number): void {
  const { itemId, assetRevisionId, reviewedHash, requestId } = command
  const item = project.reviewLedger?.items.find(({ id }) => id === itemId)
  // The item must still belong to the asset revision and script that were read. This stands in for
  // the version check that runCommand leaves out for confirm_item.
  if (!item || item.assetRevisionId !== assetRevisionId || item.scriptHash !== reviewedHash) throw changed()
  confirmItem(story, project, item, requestId)
  // The outline's status is read after confirmItem has run. Items of other stages don't start an
  // assessment here.
  if (project.assets.outline?.status === 'confirmed' && item.stage === 'outline') {
    assessReadiness(story, project, ASSESSMENT_TAKES_MS * pace)
  }
}

export const projectRoutes: Routes = {
  // A page may ask for a story that has no project yet, and for one that it only remembers.
  [`GET ${ROOT}/stories/:storyId/creation`]: inCreation((call) => {
    const story = storiesOf(call.creation).stories.get(decodeURIComponent(call.params.storyId ?? ''))
    const isOwn = story?.ownerId === call.account.userId
    // Unlike requireOwnStory, this answers an unknown or foreign story with an empty project
    // rather than a 404.
    if (!isOwn) return success({ project: null, notices: [] })
    const project = settledProject(story)
    saySummary(call.creation, story)
    return success({ project, notices: story.notices })
  }),
  [`POST ${ROOT}/stories/:storyId/creation/commands`]: inCreation(runCommand),
  [`GET ${ROOT}/stories/:storyId/creation/receipts/:requestId`]: inCreation((call) => {
    const requestId = decodeURIComponent(call.params.requestId ?? '')
    const isKnown = requireOwnStory(call).answeredCommands.has(requestId)
    return success(isKnown ? { requestId, status: 'found', original: { requestId } } : { requestId, status: 'absent' })
  }),
}
