/*
 * Turns the content of a ceremony into the lines that the credits show. Names and title from the
 * content come first, and what the caller gives fills the gaps. Whatever stays unknown ends as
 * null, zero or an empty text, so a screen can decide how to say so.
 */
import { premiereTimeParts } from '@/lib/date-time'
import type { CeremonyContent } from '../../../live/program-decode'

/** People who are thanked together. */
export interface CreditGroup {
  readonly key: string
  readonly title: string
  readonly sub: string
  readonly special: boolean
  readonly names: readonly string[]
}

/**
 * Shared by the preview groups and by the fallback for a premiere without groups, so both carry
 * the same heading.
 */
const GUESTS = { key: 'guest', title: '鸣 谢', sub: '入场嘉宾', special: false } as const

/** For previews: whom a premiere may thank. */
export const DEFAULT_CREDIT_GROUPS: readonly CreditGroup[] = [
  { key: 'cast', title: '特别鸣谢', sub: '参演亲友', special: true, names: [] },
  { key: 'sponsor', title: '特别鸣谢', sub: '品牌赞助商', special: true, names: [] },
  { ...GUESTS, names: [] },
  { key: 'beloved', title: '鸣 谢', sub: '挚爱亲友', special: false, names: [] },
  { key: 'active', title: '鸣 谢', sub: '热心亲友', special: false, names: [] },
]

export interface CreditsView {
  readonly title: string
  readonly creator: string
  readonly groups: readonly CreditGroup[]
  /** Who checked in and isn't named. */
  readonly omittedCount: number
  /** Null when nobody knows. */
  readonly createdOn: string | null
  /**
   * Empty unless the disclosure is 'known'.
   */
  readonly aiNote: string
}

/**
 * Null without a readable instant. Number drops a leading zero, so month "06" reads 6月.
 */
function dayOf(instant: string | null | undefined): string | null {
  const parts = premiereTimeParts(instant ?? '')
  return parts && `${parts.year}年${Number(parts.month)}月${Number(parts.day)}日`
}

/** The credits of a real premiere. Who isn't given groups thanks everybody who checked in. */
export function buildCreditsView(given: {
  content?: CeremonyContent | null
  /**
   * Groups without names are left out. A list that is given but empty stays empty: only a missing
   * list falls back to those who checked in.
   */
  groups?: readonly CreditGroup[]
  dramaTitle: string
  creatorName: string
}): CreditsView {
  const { content, groups } = given
  return {
    title: content?.storyTitle || given.dramaTitle,
    creator: content?.creatorDisplayName || given.creatorName,
    groups: groups?.filter(({ names }) => names.length > 0) ?? [{ ...GUESTS, names: content?.checkedInNames ?? [] }],
    omittedCount: content?.omittedCount ?? 0,
    createdOn: dayOf(content?.assetCreatedAt),
    aiNote: content?.aiDisclosure === 'known' ? '本故事含 AI 辅助创作内容' : '',
  }
}
