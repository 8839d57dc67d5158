import { avatarFallback } from '@/lib/avatar-fallback'

/** One row of the messages tab. */
export interface HubRow {
  id: string
  title: string
  preview: string
  time: string
  /** A page of the messages, with its query. */
  target: string
  /** Only of the rows that stand for many notifications. */
  icon?: string
  avatarUrl?: string | null
  badge: number
  tone: 'red' | 'blue'
  badgeMeaning: 'unread' | 'notifications'
}

interface HubFriend {
  userId: string
  name: string
  avatarUrl?: string | null
}

/** What one frame of the messages tab shows. */
export interface HubFrameData {
  friends: readonly HubFriend[]
  rows: readonly HubRow[]
  phase: 'loading' | 'ready' | 'error' | 'empty'
  friendsLoaded: boolean
  friendsError: string
}

export const EMPTY_STATE_KEYS = ['base', 'left', 'top', 'right', 'bottom', 'mailbox'].map((name) => `empty:${name}`)

/** The picture of a person, if there is any. "用户" is no name. */
const sourceOf = (url: string | null | undefined, name: string): string =>
  avatarFallback(url, name === '用户' ? '' : name).src

// Pictures are known by these keys. Without a picture there is no key: an initial is drawn at once.
export function friendAssetKey({ userId, name, avatarUrl }: HubFriend): string {
  const source = sourceOf(avatarUrl, name)
  return source && `friend:${userId}:${source}`
}
export function rowAssetKey({ id, title, icon, avatarUrl }: HubRow): string {
  const source = icon ?? sourceOf(avatarUrl, title)
  return source && `row:${id}:${source}`
}

export const rowsMatching = (rows: readonly HubRow[], query: string): HubRow[] => {
  const text = query.trim().toLowerCase()
  return rows.filter(({ title, preview }) => `${title} ${preview}`.toLowerCase().includes(text))
}
