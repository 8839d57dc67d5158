import * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { decode } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { requestCreation } from '../../../chat/api/creation-request'

const generationSchema = v.object({ status: v.string(), taskId: v.string() })

export type GenerationRead =
  | ({ kind: 'running' | 'failed' } & v.InferOutput<typeof generationSchema>)
  /** The story has never been ordered. */
  | { kind: 'missing' }
  /** Nobody can say. */
  | { kind: 'unknown' }

/** What became of the order to write a story, also when the answer to it was lost. */
export async function fetchGenerationBySource(sourceKind: 'story', sourceId: string): Promise<GenerationRead> {
  try {
    const path = withQuery('/novel-generations', { sourceKind, sourceId })
    const found = decode(generationSchema, await requestCreation(path))
    return { kind: found.status === 'failed' ? 'failed' : 'running', ...found }
  } catch (error) {
    const isMissing = failureFacts(error).serverCode === 'creation_novel_generation_not_found'
    return { kind: isMissing ? 'missing' : 'unknown' }
  }
}
