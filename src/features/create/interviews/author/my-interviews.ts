/*
 * Sorts an owner's interviews into tabs by their state and shapes them into list items. A tab name
 * is first read into a known tab, which then picks the state to filter by.
 */
import type { InterviewRecord } from '../interview-records'

export type MyInterviewsTab = 'invited' | 'ongoing' | 'ended'

export interface MyInterviewItem {
  id: string
  initial: string
  title: string
  caption: string
  actionLabel: string
}

export const MY_INTERVIEWS_TABS: readonly { id: MyInterviewsTab; label: string }[] = [
  { id: 'invited', label: '受邀采访' },
  { id: 'ongoing', label: '采访中' },
  { id: 'ended', label: '已结束' },
]

/** Invitations are answered through their links, so there is never one to list. */
const STATES: Readonly<Record<MyInterviewsTab, string | null>> = { invited: null, ongoing: 'open', ended: 'closed' }

/**
 * An unknown or missing name falls back to 'invited', so the list is empty rather than wrong.
 */
export const readMyInterviewsTab = (tab: string | undefined): MyInterviewsTab =>
  MY_INTERVIEWS_TABS.find(({ id }) => id === tab)?.id ?? 'invited'

/**
 * The null of 'invited' equals no state, and a state such as 'revoked' belongs to no tab.
 */
export const myInterviewItems = (interviews: readonly InterviewRecord[], tab: MyInterviewsTab): MyInterviewItem[] =>
  interviews
    .filter(({ state }) => state === STATES[tab])
    .map(({ interviewId, title, questions, answers }) => ({
      id: interviewId,
      initial: '采',
      title: title || '未命名采访',
      caption: `已回答 ${answers.length}/${questions.length} 个问题`,
      actionLabel: '查看',
    }))
