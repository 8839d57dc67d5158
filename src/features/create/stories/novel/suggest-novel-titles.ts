/*
 * Asks for names for a story and checks that they belong to the version the caller is looking at.
 * When a revision is given, the story's source is read before the model is asked and again after
 * it has answered. A change noticed at any of these points ends in `version_conflict`. Without a
 * revision both reads are skipped, and the names carry no source version.
 */
import { fetchGenerationSource } from './novel-client'
import { novelFailure, type NovelResult } from './novel-failure'
import type { GenerationSource } from './novel-records'
import { SAMPLE_TITLES } from './novel-samples'
import {
  requestTextSuggestions,
  type TextSuggestion,
  type TextSuggestions,
  type TextSuggestionsFailure,
} from './request-text-suggestions'

export interface NovelTitlesRequest {
  novelId: string
  /** With it, titles count only for the story as it stands at that revision. */
  expectedMetadataRevision?: number
  signal?: AbortSignal
  /** Gives fixed samples and asks nobody. */
  visualSeed?: boolean
}

export type NovelTitle = TextSuggestion & { sourceVersion?: string }

/**
 * Tested without regard to case and anywhere in the mark, so 'Local_Provider' is caught.
 */
const TEST_PROVIDER = /fixture|fake|deterministic|local[-_ ]provider/i
const NO_TITLES = 'AI 推荐故事名暂时不可用，请稍后重试'

/** Up to three names for a story. What was thought of for an older version of it isn't offered. */
export async function suggestNovelTitles(request: NovelTitlesRequest): Promise<NovelResult<NovelTitle[]>> {
  const { expectedMetadataRevision, signal, visualSeed } = request
  if (visualSeed) return { ok: true, data: SAMPLE_TITLES }
  const novelId = request.novelId.trim()
  if (!novelId) return novelFailure('validation', '缺少作品标识，暂不能生成故事名')
  // Any error becomes null, also that of an aborted read. Null thus means unreadable, while an
  // undefined baseline means that no check was asked for.
  const readSource = (): Promise<GenerationSource | null> => fetchGenerationSource(novelId, signal).catch(() => null)

  const baseline = expectedMetadataRevision === undefined ? undefined : await readSource()
  if (baseline === null) return novelFailure('source_unavailable', '暂时无法读取故事资料，请稍后重试')
  // Refused before the model is asked, so a stale page costs no points.
  if (baseline && baseline.metadataRevision !== expectedMetadataRevision) {
    return novelFailure('version_conflict', '故事资料已更新，请重新读取后推荐')
  }
  const sourceVersion = baseline?.sourceVersion
  const suggestions = await requestTextSuggestions({
    kind: 'novel-title',
    sourceAssetId: novelId,
    requireRealProvider: true,
    expectedSourceVersion: sourceVersion,
    signal,
  })
  if (!suggestions.ok) return refusalOf(suggestions)
  if (isFromTestProvider(suggestions)) return novelFailure('fixture_provider', NO_TITLES)
  if (baseline) {
    const now = await readSource()
    if (!now) return novelFailure('source_unavailable', '暂时无法核对故事名来源，请稍后重试')
    // Both must match: the names must have been made from the baseline, and the story mustn't have
    // changed while the model was at work.
    if (suggestions.sourceVersion !== sourceVersion || now.sourceVersion !== sourceVersion) {
      return novelFailure('version_conflict', '故事内容已变化，请重新读取后推荐')
    }
  }
  return { ok: true, data: suggestions.items.slice(0, 3).map((item) => ({ ...item, sourceVersion })) }
}

/**
 * The message of a plain failure is replaced by a general one, as it may be only a code.
 */
function refusalOf({ sourceConflict, blocked, message }: TextSuggestionsFailure) {
  if (sourceConflict) return novelFailure('version_conflict', message)
  return blocked ? novelFailure('provider_unavailable', message) : novelFailure('ai_suggestions', NO_TITLES)
}

/**
 * One marked item is enough to refuse the whole answer.
 */
const isFromTestProvider = ({ disclosureMark = '', items }: TextSuggestions): boolean =>
  [disclosureMark, ...items.map((item) => item.disclosureMark)].some((mark) => TEST_PROVIDER.test(mark))
