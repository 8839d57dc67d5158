/** What a list of messages shows of somebody or something. */
export interface MessageRow {
  id: string
  /** One character, where there is no picture. */
  avatar: string
  avatarUrl?: string | null
  title: string
  detail: string
  /** Names the row's button. */
  action: string
  /** What the button opens; none, and there is no button. */
  target: string
  time: string
  unreadCount: number
}
