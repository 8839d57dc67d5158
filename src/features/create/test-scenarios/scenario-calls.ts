import * as v from 'valibot'
import { decode, nonEmpty, readableEntries, textIfGiven, textOrEmpty } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { createUuid } from '@/platform/random'
import { creationPath, requestCreation, type CreationRequest } from '../chat/api/creation-request'

const ROOT = '/test-scenarios'

const batchSchema = v.object({
  batchId: nonEmpty,
  title: textOrEmpty,
  /** "running", "ready", "failed", "done" or "cleaned". */
  phase: textOrEmpty,
  /** "fail_once": its first generation comes to nothing. */
  scenario: textOrEmpty,
  storyId: textOrEmpty,
  createdAt: textOrEmpty,
  /** The novel that the story has become. */
  assetId: textIfGiven,
  meta: v.optional(v.unknown()),
})

/** A story that is ready to be written, prepared by the server so that testers needn't tell one. */
export type TestScenarioBatch = v.InferOutput<typeof batchSchema>
export type TestScenarioKind = 'success' | 'fail_once'

const decodeBatch = (value: unknown): TestScenarioBatch => decode(batchSchema, value)
const decodeBatches = (value: unknown): TestScenarioBatch[] =>
  Array.isArray(value) ? decode(readableEntries(batchSchema), value) : []

export async function requestTestScenarioApi(
  path: string,
  options?: Pick<CreationRequest, 'method' | 'body'>,
): Promise<Record<string, unknown>> {
  const reply = await requestCreation(`${ROOT}${path}`, options)
  const data = isObjectRecord(reply) && 'data' in reply ? reply.data : reply
  return isObjectRecord(data) ? data : {}
}

/** Whether this server has test scenarios. Never fails. */
export async function fetchTestScenarioCapability(): Promise<boolean> {
  try {
    return (await requestTestScenarioApi('/capability')).enabled === true
  } catch {
    return false
  }
}

/** Null when the answer came too late. */
export async function listTestScenarios(
  isCurrent: () => boolean,
): Promise<{ enabled: boolean; batches: TestScenarioBatch[] } | null> {
  const enabled = await fetchTestScenarioCapability()
  if (!isCurrent()) return null
  if (!enabled) return { enabled, batches: [] }
  const { items } = await requestTestScenarioApi('')
  return isCurrent() ? { enabled, batches: decodeBatches(items) } : null
}

export const createTestScenario = async (requestId: string, scenario: TestScenarioKind): Promise<TestScenarioBatch> =>
  decodeBatch(await requestTestScenarioApi('', { method: 'POST', body: { requestId, scenario } }))

export const fetchTestScenario = async (batchId: string): Promise<TestScenarioBatch> =>
  decodeBatch(await requestTestScenarioApi(creationPath`/${batchId}`))

export const generateTestScenario = (batchId: string): Promise<Record<string, unknown>> =>
  requestTestScenarioApi(creationPath`/${batchId}/generate`, { method: 'POST' })

export const hideTestScenario = (batchId: string): Promise<Record<string, unknown>> =>
  requestTestScenarioApi(creationPath`/${batchId}`, { method: 'DELETE' })

/** The same order keeps its id when it is sent again. */
export const newScenarioRequestId = (): string => createUuid().replaceAll('-', '')
