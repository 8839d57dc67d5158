/*
 * Reads a story's progress, meta, publication, draft and generation source through the shared API
 * client. The first three share one helper, which checks the answer against a schema and turns a
 * thrown request error into a failed result. The draft has a decoder of its own and also passes on
 * the HTTP status. The generation source is the exception: it throws, so its callers must catch.
 */
import type * as v from 'valibot'
import { failureFacts } from '@/api/api-client-error'
import { getConsumerApiClient } from '@/api/consumer-auth'
import type { ApiRequestOptions } from '@/api/request-types'
import { decodeOrNull } from '@/lib/decode'
import { decodeNovelDraft, type NovelDraft } from './novel-draft'
import { novelFailure, requestFailure, type NovelResult } from './novel-failure'
import {
  generationSourceSchema,
  novelMetaSchema,
  novelProgressSchema,
  novelPublicationSchema,
  type GenerationSource,
  type NovelMeta,
  type NovelProgress,
  type NovelPublication,
} from './novel-records'
import { SAMPLE_META, SAMPLE_PROGRESS } from './novel-samples'

interface NovelQuery {
  /** Without it, the story that its teller works on now. */
  novelId?: string
  /** Gives a fixed sample and asks nobody. */
  visualSeed?: boolean
}

const fetchData = async (path: string, options?: ApiRequestOptions): Promise<unknown> =>
  (await getConsumerApiClient().request(path, options)).data

/**
 * An empty id counts as a missing one: '' gives `/api/v1/novels/current/progress`. Encoding keeps
 * an id within one path segment, so 'a/1' becomes 'a%2F1'.
 */
const novelPath = (novelId: string | undefined, part: string): string =>
  `/api/v1/novels/${encodeURIComponent(novelId || 'current')}${part}`

/**
 * The first message is for an answer that doesn't fit the schema. The second is used only when
 * what was thrown isn't an Error, which would bring its own message.
 */
async function fetchNovel<Schema extends v.GenericSchema>(
  path: string,
  schema: Schema,
  [unreadable, failed]: readonly [unreadable: string, failed: string],
): Promise<NovelResult<v.InferOutput<Schema>>> {
  try {
    const data = decodeOrNull(schema, await fetchData(path))
    return data === null ? novelFailure('decode', unreadable) : { ok: true, data }
  } catch (error) {
    return requestFailure(error, failed)
  }
}

/** How far the writing of a story has come. */
export async function fetchNovelProgress({ novelId, visualSeed }: NovelQuery = {}): Promise<
  NovelResult<NovelProgress>
> {
  if (visualSeed) return { ok: true, data: SAMPLE_PROGRESS }
  const messages = ['progress_decode_failed', 'progress_failed'] as const
  return fetchNovel(novelPath(novelId, '/progress'), novelProgressSchema, messages)
}

export async function fetchNovelMeta({ novelId, visualSeed }: NovelQuery = {}): Promise<NovelResult<NovelMeta>> {
  if (visualSeed) return { ok: true, data: SAMPLE_META }
  return fetchNovel(novelPath(novelId, '/meta'), novelMetaSchema, ['meta_decode_failed', 'meta_failed'])
}

export const fetchNovelPublication = (novelId: string): Promise<NovelResult<NovelPublication>> =>
  fetchNovel(novelPath(novelId, '/publication'), novelPublicationSchema, ['故事发布状态不可用', 'publication_failed'])

export async function fetchNovelDraft(novelId: string): Promise<NovelResult<NovelDraft>> {
  // A blank id has to stop here, because `novelPath` would turn it into 'current' and read a
  // different story from the one asked for.
  const assetId = novelId.trim()
  if (!assetId) return novelFailure('asset_not_found', 'asset_not_found')
  try {
    return decodeNovelDraft(await fetchData(novelPath(assetId, '')), assetId)
  } catch (error) {
    const status = failureFacts(error).status
    // The status is added only when the failure has one, so that callers can tell a 404 from a
    // request that got no answer.
    return { ...requestFailure(error, 'draft_failed'), ...(status !== undefined && { status }) }
  }
}

/** Throws what the client throws, and when the answer can't be relied on. */
export async function fetchGenerationSource(novelId: string, signal?: AbortSignal): Promise<GenerationSource> {
  const path = `/api/v1/ai/novels/${encodeURIComponent(novelId)}/generation-source`
  const source = decodeOrNull(generationSourceSchema, await fetchData(path, { signal }))
  if (!source) throw new Error('故事资料版本暂时不可用，请稍后重试')
  return source
}
