/*
 * Lets testers order stories with a fixed telling, to see a writing succeed or fail once and then
 * succeed. A batch is created first and written only when generate is called; it then runs through
 * the same writings as other stories. The batch id serves as story id and task id as well, which
 * is how a batch finds its writing again. Batches hang on the creation world and belong to the
 * owner of their story. Deleting one only hides it.
 */
import { randomUUID } from 'node:crypto'
import * as v from 'valibot'
import type { TestScenarioBatch, TestScenarioKind } from '@/features/create/test-scenarios/scenario-calls'
import { nonEmpty } from '@/lib/decode'
import { findSamplePerson } from '../../people'
import { Refusal, success } from '../../replies'
import type { Routes } from '../../router'
import { inCreation, ROOT, type CreationCall } from '../creation-call'
import type { CreationWorld } from '../creation-world'
import { newStory } from './create-story'
import { storiesOf, type Story, type Writing } from './story-world'
import { hasFailed, settledWritings, startWriting } from './writings'

interface Batch {
  /** It begins with "scenario-", and names its story and the task that writes it, too. */
  batchId: string
  /**
   * Together with the owner it makes create repeatable: the same request id from the same account
   * returns the batch that exists.
   */
  requestId: string
  kind: TestScenarioKind
  story: Story
  /** Its first writing has come to nothing. */
  hasFailedOnce: boolean
  isHidden: boolean
}

/**
 * The list is attached to the world on first use, and callers get the list itself, so adding to it
 * is enough to keep a batch.
 */
const batchesOf = (creation: CreationWorld): Batch[] => {
  const holder: CreationWorld & { testBatches?: Batch[] } = creation
  return (holder.testBatches ??= [])
}

/** Everybody else may use the tools for testers. */
const NO_TESTER = 'chujian'

const TELLING = {
  who: '外婆',
  where: '老屋',
  when: '搬家那天',
  thing: '信',
  quotes: ['她在抽屉深处找到一封没有寄出的信', '信里只写了一句话：天冷了，记得回来'],
}

const orderSchema = v.object({
  requestId: nonEmpty,
  scenario: v.picklist(['success', 'fail_once']),
})

/**
 * Going through settledWritings matters: it gives a writing whose time has come its manuscript, so
 * that asking for a batch is also what finishes it.
 */
const writingOf = (creation: CreationWorld, { batchId, story }: Batch): Writing | undefined =>
  settledWritings(creation, story.ownerId).find(({ taskId }) => taskId === batchId)

/**
 * The order decides: a hidden batch is "cleaned" even if its story is done, and one without a
 * writing is "ready" until generate is called.
 */
function phaseOf(writing: Writing | undefined, { isHidden }: Batch): string {
  if (isHidden) return 'cleaned'
  if (!writing) return 'ready'
  if (writing.manuscript) return 'done'
  return hasFailed(writing) ? 'failed' : 'running'
}

function describe(creation: CreationWorld, batch: Batch): TestScenarioBatch {
  const { batchId, kind, story } = batch
  const { title, createdAt } = story
  const writing = writingOf(creation, batch)
  return {
    batchId,
    title,
    createdAt,
    scenario: kind,
    storyId: batchId,
    phase: phaseOf(writing, batch),
    assetId: writing?.manuscript?.assetId,
    meta: { activeStoryId: batchId, stories: [{ storyId: batchId, title }], storyCards: [] },
  }
}

function create({ creation, account, body }: CreationCall): Response {
  const order = v.safeParse(orderSchema, body)
  if (!order.success) throw new Refusal(400, 'validation_error', order.issues[0].message)
  const { requestId, scenario: kind } = order.output
  const batches = batchesOf(creation)
  const isKnown = (batch: Batch): boolean => batch.requestId === requestId && batch.story.ownerId === account.userId
  const known = batches.find(isKnown)
  if (known) return success(describe(creation, known))
  const batchId = `scenario-${randomUUID()}`
  const chat = { ownerId: account.userId, chatId: `story-test-scenario-chat:${batchId}` }
  // The spread makes a new object with the batch id as its story id. The batch must keep this very
  // object, since startWriting recognizes a story's running writing by identity.
  const story = { ...newStory(chat, TELLING), storyId: batchId }
  const batch: Batch = { batchId, requestId, kind, story, hasFailedOnce: false, isHidden: false }
  batches.unshift(batch)
  return success(describe(creation, batch))
}

/**
 * Another account's batch is answered like an unknown one. Hidden batches are still found.
 */
function requireBatch({ creation, account, params }: CreationCall): Batch {
  const id = decodeURIComponent(params.batchId ?? '')
  const batch = batchesOf(creation).find(({ batchId, story }) => batchId === id && story.ownerId === account.userId)
  if (!batch) throw new Refusal(404, 'test_scenario_not_found', '测试批次不存在')
  return batch
}

function generate(call: CreationCall): Response {
  const { creation } = call
  const batch = requireBatch(call)
  const before = writingOf(creation, batch)
  // A writing that runs or is done is left alone, so a second call starts nothing; only a failed
  // one is replaced.
  if (before && !hasFailed(before)) return success({ taskId: batch.batchId, status: 'running' })
  const world = storiesOf(creation)
  // The failed attempt is removed first, so that the task id, which is the same for each attempt,
  // names one writing.
  world.writings = world.writings.filter((writing) => writing !== before)
  // Must be read before the flag is set in the next step. For "fail_once" the first call gives
  // true and the second, after the failure, false; for "success" it is false each time.
  const isDoomed = batch.kind === 'fail_once' && !batch.hasFailedOnce
  batch.hasFailedOnce = true
  // Replaces the random task id with the batch id, and lets the batch's kind decide about failure
  // instead of the world's nextWritingFails.
  Object.assign(startWriting(creation, batch.story), { taskId: batch.batchId, isDoomed })
  return success({ taskId: batch.batchId, status: 'queued' })
}

/** Stories that testers can have written without telling them. */
export const testScenarioRoutes: Routes = {
  [`GET ${ROOT}/test-scenarios/capability`]: inCreation(({ account }) =>
    success({ enabled: account.userId !== findSamplePerson(NO_TESTER)?.userId }),
  ),
  [`GET ${ROOT}/test-scenarios`]: inCreation(({ creation, account }) => {
    const own = batchesOf(creation).filter(({ story, isHidden }) => story.ownerId === account.userId && !isHidden)
    return success({ items: own.map((batch) => describe(creation, batch)) })
  }),
  [`POST ${ROOT}/test-scenarios`]: inCreation(create),
  [`GET ${ROOT}/test-scenarios/:batchId`]: inCreation((call) => success(describe(call.creation, requireBatch(call)))),
  [`POST ${ROOT}/test-scenarios/:batchId/generate`]: inCreation(generate),
  [`DELETE ${ROOT}/test-scenarios/:batchId`]: inCreation((call) => {
    // The batch leaves the list, but asking for it by its id still works and shows the phase
    // "cleaned".
    requireBatch(call).isHidden = true
    return success({})
  }),
}
