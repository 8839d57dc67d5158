/*
 * Asks the server for a story's chapters and turns success and failure into one result, so callers
 * read `ok` and `kind` instead of catching errors. The source decides the path, and the answer is
 * decoded into a title, chapters and a listening flag. A failure is sorted into denied, which
 * carries a state and its message, or network, which covers the rest.
 */
import { failureFacts } from '@/api/api-client-error'
import type { ApiRequestOptions, ApiResponse } from '@/api/request-types'
import { loadConsumerApiClient } from '@/api/load-consumer-api-client'
import { isObjectRecord } from '@/lib/object-record'
import { withQuery } from '@/lib/query'
import { isFilled } from '@/lib/text-values'
import { decodeReaderChapters, type ReaderChapter } from './reader-chapters'
import { RESOURCE_MESSAGES, type DeniedResourceState } from './reader-session'
import type { ReaderSource } from './reader-source'

export type ReaderChaptersResult =
  | { ok: true; title: string; chapters: ReaderChapter[]; listeningAvailable?: boolean }
  | { ok: false; kind: 'denied'; resourceState: DeniedResourceState; message: string }
  | { ok: false; kind: 'network'; message: string }

type Request = (path: string, options?: ApiRequestOptions) => Promise<ApiResponse>

/**
 * Looked for anywhere inside the reason, so `chapter_not_found` counts too, while the codes of
 * `SIGNED_OUT` have to match whole.
 */
const REFUSALS = ['forbidden', 'not_found', 'release_delisted']
/** Only the maker of a promo video may read its original story. */
const SIGNED_OUT = [
  'unauthorized',
  'refresh_failed',
  'refresh_token_required',
  'invalid_refresh_token',
  'refresh_token_expired',
  'refresh_replay_detected',
]

const requestAsConsumer: Request = async (path, options) => (await loadConsumerApiClient()).request(path, options)

/** Asks for a story's chapters. The list names them all, and holds the text of the wanted one and of its neighbours. */
export async function fetchReaderChapters(
  source: ReaderSource,
  request: Request = requestAsConsumer,
  chapterId = '',
): Promise<ReaderChaptersResult> {
  try {
    const { data } = await request(chaptersPath(source, chapterId.trim()), { method: 'GET' })
    const payload = isObjectRecord(data) ? data : {}
    // Passed on only when it is a boolean. Spreading `false` adds nothing, so a missing or odd
    // value leaves the field out.
    const { listeningAvailable } = payload
    return {
      ok: true,
      title: titleOf(payload),
      chapters: decodeReaderChapters(payload.chapters),
      ...(typeof listeningAvailable === 'boolean' && { listeningAvailable }),
    }
  } catch (error) {
    return failureOf(source, error)
  }
}

function chaptersPath(source: ReaderSource, chapter: string): string {
  if (source.kind === 'release') {
    const release = `/api/v1/releases/${encodeURIComponent(source.releaseId)}`
    return withQuery(`${release}/chapters`, { t: source.token, chapter })
  }
  const path = source.promoId
    ? `/api/v1/promo-videos/${encodeURIComponent(source.promoId)}/original-story/chapters`
    : `/api/v1/novels/${encodeURIComponent(source.novelId)}/chapters`
  return withQuery(path, { chapter })
}

function titleOf({ title, metadata }: Record<string, unknown>): string {
  // The top-level title wins, and the one in the metadata stands in when the first isn't filled.
  const titles = [title, isObjectRecord(metadata) ? metadata.title : undefined]
  return titles.find(isFilled) ?? ''
}

function failureOf(source: ReaderSource, error: unknown): ReaderChaptersResult {
  const { status, code, serverCode } = failureFacts(error)
  // The server's own code comes before the client's, and lower case makes the comparisons below
  // independent of spelling.
  const named = serverCode ?? code
  const reason = typeof named === 'string' ? named.toLowerCase() : ''
  const isOriginalStory = source.kind === 'manuscript' && source.promoId !== undefined
  // A 401 with the code `unauthorized` is a denial for a promo video's original story, but a
  // network failure for a release.
  const isDenied =
    status === 403 ||
    status === 404 ||
    REFUSALS.some((refusal) => reason.includes(refusal)) ||
    (isOriginalStory && (status === 401 || SIGNED_OUT.includes(reason)))
  if (!isDenied) return { ok: false, kind: 'network', message: '章节加载失败' }
  const resourceState = deniedStateOf(reason)
  return { ok: false, kind: 'denied', resourceState, message: RESOURCE_MESSAGES[resourceState] }
}

function deniedStateOf(reason: string): DeniedResourceState {
  // A bare 404 has an empty reason and so becomes `invalid`.
  if (reason === 'release_delisted') return 'deleted'
  return reason === 'capability_expired' ? 'expired' : 'invalid'
}
