/*
 * Asks the server where reading of one release stopped and turns its record into a place that the
 * reader can open. `fetchReadingProgress` returns failures as values, and `hydrate` passes a
 * record that it got on to `restorePosition`, which may still find no place in it.
 */
import * as v from 'valibot'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import { decodeOrNull, wholeNumber } from '@/lib/decode'
import { withQuery } from '@/lib/query'
import { clampRatio, POSITIONS } from '../reader-ratio'
import { isSignInMissing } from './submit-reading-progress'

/** Where somebody stopped reading, on any of their phones, as the server tells it. */
export interface ReadingProgress {
  releaseId: string
  componentId: string
  position: number
  updatedAt: string
  clientSequence: number
}

/** The same as a place in the story. Old records know only the chapter's number. */
export interface RestoredReadingPosition {
  chapterId: string
  ratio: number
  ordinal: number | null
  updatedAt: string
  clientSequence: number
}

type FetchProgressResult =
  | { ok: true; progress: ReadingProgress | null }
  | { ok: false; kind: 'invalid' | 'forbidden' | 'network'; message: string }

/**
 * A `clientSequence` that can't be read becomes 0, so it doesn't cost the place; `adopt` ignores
 * 0, as it takes only numbers above the stored one.
 */
const answerSchema = v.object({
  data: v.object({
    releaseId: v.string(),
    componentId: v.string(),
    lastPosition: wholeNumber,
    updatedAt: v.string(),
    clientSequence: v.fallback(wholeNumber, 0),
  }),
})

/** Stands in place of a chapter's id where a position is the number of a chapter. */
export const WHOLE_STORY = 'novel'

export async function fetchReadingProgress(releaseId: string): Promise<FetchProgressResult> {
  const id = releaseId.trim()
  if (!id) return { ok: false, kind: 'invalid', message: '阅读进度恢复缺少资源标识' }
  try {
    const client = await loadConsumerApiClient()
    const { data } = await client.request(withQuery('/api/v1/reading-progress', { release_id: id }), { method: 'GET' })
    const answer = decodeOrNull(answerSchema, data)
    // `id` is never empty here, so this catches an answer that couldn't be decoded as well as a
    // record of another release. Both count as "no progress", not as a failure.
    if (answer?.data.releaseId !== id) return { ok: true, progress: null }
    const { lastPosition, ...progress } = answer.data
    return { ok: true, progress: { ...progress, position: lastPosition } }
  } catch (error) {
    if (isSignInMissing(error)) return { ok: false, kind: 'forbidden', message: '请先登录后恢复阅读位置' }
    return { ok: false, kind: 'network', message: '阅读位置恢复失败，不影响本次阅读' }
  }
}

export function restorePosition(progress: ReadingProgress): RestoredReadingPosition | null {
  const { position, clientSequence } = progress
  const [componentId, updatedAt] = [progress.componentId.trim(), progress.updatedAt.trim()]
  if (!componentId || !updatedAt) return null
  // The position is a chapter's number here and must not be divided: 3 gives ordinal 3. The empty
  // `chapterId` keeps `hydrate` from adopting the sequence.
  if (componentId === WHOLE_STORY) return { chapterId: '', ratio: 0, ordinal: position, updatedAt, clientSequence }
  // 2500 of 10,000 gives 0.25; anything above 10,000 ends up as 1.
  return { chapterId: componentId, ratio: clampRatio(position / POSITIONS), ordinal: null, updatedAt, clientSequence }
}
