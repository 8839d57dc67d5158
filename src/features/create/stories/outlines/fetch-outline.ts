/*
 * Reads one outline from the server and checks it against the outline schema. Failures come back
 * as results with the same kinds and helpers as those of stories.
 */
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull } from '@/lib/decode'
import { novelFailure, requestFailure, type NovelResult } from '../novel/novel-failure'
import { outlineSchema, type OutlineRecord } from './outline-record'

export const decodeOutlineRecord = (value: unknown): OutlineRecord | null => decodeOrNull(outlineSchema, value)

export async function fetchOutline(outlineId: string): Promise<NovelResult<OutlineRecord>> {
  // Stops a blank id before a request is made. Unlike a story's id, it has no 'current' to fall
  // back on.
  if (!outlineId.trim()) return novelFailure('invalid', '缺少合法大纲 ID')
  try {
    const { data } = await getConsumerApiClient().request(`/api/v1/outlines/${encodeURIComponent(outlineId)}`)
    const outline = decodeOutlineRecord(data)
    return outline ? { ok: true, data: outline } : novelFailure('decode', 'outline_decode_failed')
  } catch (error) {
    return requestFailure(error, 'outline_failed')
  }
}
