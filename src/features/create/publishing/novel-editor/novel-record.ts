/*
 * Reads a story from the server and gives its draft together with its open submission, if there is
 * one. A draft that can't be decoded is returned as that failure, and a request that throws
 * becomes a failed result, so callers look at `ok` instead of catching.
 */
import * as v from 'valibot'
import { getConsumerApiClient } from '@/api/consumer-auth'
import { decodeOrNull, textIfGiven } from '@/lib/decode'
import { decodeNovelDraft, type NovelDraft } from '../../stories/novel/novel-draft'
import { requestFailure, type NovelResult } from '../../stories/novel/novel-failure'

export const novelPath = (novelId: string, call = ''): string => `/api/v1/novels/${encodeURIComponent(novelId)}${call}`

/** A story with its submission, as long as that is being looked at. */
export interface NovelRecord {
  draft: NovelDraft
  submission: { submissionId?: string } | null
}

/**
 * Only these two states count as open. With another state, or no openSubmission, decoding gives
 * null and the record has no submission.
 */
const submissionSchema = v.object({
  openSubmission: v.object({ state: v.picklist(['queued', 'claimed']), submissionId: textIfGiven }),
})

export async function fetchNovelRecord(novelId: string): Promise<NovelResult<NovelRecord>> {
  try {
    const { data } = await getConsumerApiClient().request(novelPath(novelId))
    const draft = decodeNovelDraft(data, novelId)
    if (!draft.ok) return draft
    const submission = decodeOrNull(submissionSchema, data)?.openSubmission ?? null
    return { ok: true, data: { draft: draft.data, submission } }
  } catch (error) {
    return requestFailure(error, 'draft_failed')
  }
}
