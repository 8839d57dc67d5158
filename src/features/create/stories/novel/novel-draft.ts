/*
 * Turns the server's answer for a story draft into a flat `NovelDraft`, whichever of several
 * places and spellings its fields came in. The id and both counters are required, and without them
 * the draft is unreadable. Everything else falls back to empty text, an empty list, null or an
 * absent field. Small pickers take candidates in order of preference, so the order of their
 * arguments decides which place wins.
 */
import { isObjectRecord } from '@/lib/object-record'
import { trimmedOr } from '@/lib/text-values'
import { parseReleasePreset, type ReleasePreset } from '../../publishing/release-presets'
import { safeCountOrNull, unwrapData } from '../../works/record-readers'
import { novelFailure, type NovelResult } from './novel-failure'

/** A story as its teller edits it. */
export interface NovelDraft {
  assetId: string
  draftSequence: number
  metadataRevision: number
  storyId: string | null
  title: string
  authorName: string
  tags: string[]
  intro: string
  /** The summary of a draft from before there were introductions. */
  legacySummary?: string
  coverRef: string | null
  coverSource: string | null
  chapterCount: number
  sourceKind: string | null
  visibility?: string
  releasePreset?: ReleasePreset
  /** The saved cover. */
  coverMediaId: string | null
  coverUrl: string | null
  /** One that was uploaded or drawn, but isn't saved yet. */
  coverCandidateMediaId: string | null
  coverCandidateUrl: string | null
  coverCandidateSource: string | null
}

type Source = Readonly<Record<string, unknown>>

/**
 * An empty string counts as found, so a title or introduction that was cleared isn't replaced by
 * an older value from the other place.
 */
const firstText = (...values: unknown[]): string | undefined => values.find((value) => typeof value === 'string')
/**
 * Unlike `firstText`, this passes over empty text and goes on to the next candidate.
 */
const firstFilled = (...values: unknown[]): string | null =>
  values.map((value) => trimmedOr(value)).find(Boolean) ?? null
/**
 * An empty array wins too: cleared tags in the metadata hide those on the draft itself.
 */
const firstList = (...values: unknown[]): unknown[] => values.find((value) => Array.isArray(value)) ?? []

/** Takes the draft itself or wrapped in `data`; details stand in its `metadata`, or beside it in older ones. */
export function decodeNovelDraft(payload: unknown, expectedAssetId = ''): NovelResult<NovelDraft> {
  const draft = unwrapData(payload)
  if (!draft) return UNREADABLE
  const assetId = trimmedOr(draft.assetId)
  const expected = expectedAssetId.trim()
  // Checked before the counters, so another story is reported as a mismatch even when its counters
  // are missing: 'a2' where 'a1' was expected. Without an expected id, any id will do.
  if (assetId && expected && assetId !== expected) return novelFailure('asset_mismatch', 'draft_asset_mismatch')
  const draftSequence = safeCountOrNull(draft.draftSequence)
  const metadataRevision = safeCountOrNull(draft.metadataRevision)
  // Compared with null, as a count of 0 is a value and must not be taken for a missing one.
  if (!assetId || draftSequence === null || metadataRevision === null) return UNREADABLE
  const metadata = isObjectRecord(draft.metadata) ? draft.metadata : {}
  return {
    ok: true,
    data: { assetId, draftSequence, metadataRevision, ...detailsOf(draft, metadata), ...coversOf(draft, metadata) },
  }
}

const UNREADABLE = novelFailure('decode', 'draft_decode_failed')

function detailsOf(draft: Source, metadata: Source) {
  // Only a missing introduction lets the old summary through. With `intro: ''` and `summary: 'x'`
  // there is no `legacySummary`; with the summary alone it is 'x'.
  const intro = firstText(metadata.intro, draft.intro)
  // Here the draft goes before its metadata, the other way round from the texts.
  const visibility = firstText(draft.visibility, metadata.visibility)
  const releasePreset = releasePresetOf(draft, metadata)
  return {
    storyId: firstFilled(metadata.dshStoryId, metadata.storyId),
    title: firstText(metadata.title, draft.title) ?? '',
    authorName: firstText(metadata.authorName, draft.authorName) ?? '',
    tags: firstList(metadata.tags, draft.tags).filter((tag) => typeof tag === 'string'),
    intro: intro ?? '',
    ...(intro === undefined && typeof metadata.summary === 'string' && { legacySummary: metadata.summary }),
    chapterCount: firstList(draft.chapterIds, draft.chapters).length,
    sourceKind: firstFilled(draft.assetSourceKind, metadata.source_kind),
    ...(visibility !== undefined && { visibility }),
    ...(releasePreset && { releasePreset }),
  }
}

/** The first value that is there decides, also when it says nothing. */
function releasePresetOf(draft: Source, metadata: Source): ReleasePreset | null {
  // All three spellings in the metadata go before those on the draft. An unknown 'odd' in the
  // metadata therefore hides a 'public' on the draft, and the result is 'other'.
  const named = [metadata, draft].flatMap(({ releasePreset, release_preset, preset }) => [
    releasePreset,
    release_preset,
    preset,
  ])
  return parseReleasePreset(named.find((value) => value !== undefined && value !== null))
}

/**
 * `coverRef` is the saved cover's media id or, without one, its address. Candidates never get into
 * it, so an unsaved cover isn't taken for the saved one.
 */
function coversOf(draft: Source, metadata: Source) {
  return {
    coverRef: firstFilled(draft.coverMediaId, draft.coverUrl),
    coverSource: firstFilled(draft.coverSource, metadata.coverSource),
    coverMediaId: firstFilled(draft.coverMediaId),
    coverUrl: firstFilled(draft.coverUrl),
    coverCandidateMediaId: firstFilled(draft.coverCandidateMediaId),
    coverCandidateUrl: firstFilled(draft.coverCandidateUrl),
    coverCandidateSource: firstFilled(draft.coverCandidateSource),
  }
}
