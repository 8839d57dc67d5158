/*
 * Brings the various names of a story card's state down to one set of statuses, and builds the
 * message that says why a card is held up. The status type is derived from the table of texts, so
 * a new status starts there, and the table of server codes then doesn't compile until it has an
 * entry too.
 */
import { isObjectRecord } from '@/lib/object-record'

export const STORY_CARD_STATUS_COPY = {
  needs_reconfirm: '这是一张历史故事卡。确认后会按当前可用采访材料冻结并开始写作。',
  interview_drift: '这个故事已按选定版本冻结，后续采访不会改写作底座。',
  single_live_story: '已有一个故事正在写作，请先完成或关闭后再开写。',
  selection_failed: '选卡未完成，暂时不能开始写作。',
  in_flight_legacy: '历史卡确认还在进行中，请稍后再试。',
  selection_needs_confirmation: '选卡尚未确认，不能据此启动写作。',
} as const

export type StoryCardStatus = keyof typeof STORY_CARD_STATUS_COPY

/**
 * The cast is needed because `Object.keys` gives plain strings.
 */
export const STORY_CARD_STATUSES = Object.keys(STORY_CARD_STATUS_COPY) as StoryCardStatus[]

/** The server's name of each state. */
export const STORY_CARD_SERVER_CODES: Readonly<Record<StoryCardStatus, string>> = {
  needs_reconfirm: 'creation_story_needs_reconfirm',
  interview_drift: 'creation_story_interview_drift',
  single_live_story: 'creation_story_single_live',
  selection_failed: 'creation_story_selection_failed',
  in_flight_legacy: 'creation_story_in_flight_legacy',
  selection_needs_confirmation: 'creation_story_selection_needs_confirmation',
}

const OLDER_CODES = new Set(['needs_confirmation', 'creation_story_needs_confirmation'])

/**
 * Takes a status, its server code, an older code or the start of an English sentence. Outer spaces
 * are ignored but case counts: ' creation_story_single_live ' gives 'single_live_story'. Missing,
 * empty and unknown codes give null.
 */
export function normalizeStorySelectionCode(code: string | null | undefined): StoryCardStatus | null {
  const text = code?.trim() ?? ''
  if (OLDER_CODES.has(text)) return 'selection_needs_confirmation'
  if (text.startsWith('another story is in progress')) return 'single_live_story'
  return STORY_CARD_STATUSES.find((status) => text === status || text === STORY_CARD_SERVER_CODES[status]) ?? null
}

/** Why a card can't be confirmed, as the server lists it in one of two places. */
export function storyCardBlockers(error: { blockers?: unknown; fieldErrors?: unknown }): string[] {
  // A list here wins even when it is empty; `fieldErrors` is read only when `blockers` is no
  // array.
  if (Array.isArray(error.blockers)) return error.blockers.filter(isNonEmpty)
  const fieldErrors: unknown[] = Array.isArray(error.fieldErrors) ? error.fieldErrors : []
  return fieldErrors
    .filter(isObjectRecord)
    .filter(({ field }) => field === 'blockers')
    .map(({ message }) => message)
    .filter(isNonEmpty)
}

export function storyCardBlockerMessage({ code, blockers }: { code: StoryCardStatus; blockers: string[] }): string {
  // Blockers 'A' and 'B' add （A；B） to the text, and an empty list adds no brackets.
  const reasons = blockers.length > 0 ? `（${blockers.join('；')}）` : ''
  return STORY_CARD_STATUS_COPY[code] + reasons
}

const isNonEmpty = (value: unknown): value is string => typeof value === 'string' && value !== ''
