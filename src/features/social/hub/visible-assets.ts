import { EMPTY_STATE_KEYS, friendAssetKey, rowAssetKey, rowsMatching, type HubFrameData } from './hub-frame'

/** What of the messages tab can be seen. */
export interface HubView {
  searching: boolean
  query: string
  scrollTop: number
  friendScrollLeft: number
  viewportWidth: number
  viewportHeight: number
}

// The places of the design, for a screen that is 440 wide. Narrower ones are smaller in all.
const DESIGN_WIDTH = 440
const ROW_PITCH = 80
const LIST_TOP = 152
const LIST_TOP_SEARCHING = 108
const FRIEND_PITCH = 78

/** The pictures that a frame waits for: those that somebody would see missing. */
export function visibleAssetKeys(data: HubFrameData, view: HubView): string[] {
  const { searching, scrollTop, viewportWidth } = view
  const scale = Math.min(1, viewportWidth / DESIGN_WIDTH)
  const isTopSeen = !searching && scrollTop < LIST_TOP * scale
  return [
    ...(isTopSeen ? friendsInView(data, view, scale) : []),
    ...(!searching && data.phase === 'empty' ? EMPTY_STATE_KEYS : []),
    ...rowsInView(data, view, scale),
  ].filter(Boolean)
}

function friendsInView(data: HubFrameData, { friendScrollLeft, viewportWidth }: HubView, scale: number): string[] {
  const pitch = FRIEND_PITCH * scale
  const first = Math.max(0, Math.floor(friendScrollLeft / pitch))
  return data.friends.slice(first, Math.ceil((friendScrollLeft + viewportWidth) / pitch)).map(friendAssetKey)
}

function rowsInView(data: HubFrameData, view: HubView, scale: number): string[] {
  const { searching, query, scrollTop, viewportHeight } = view
  const [pitch, top] = [ROW_PITCH * scale, (searching ? LIST_TOP_SEARCHING : LIST_TOP) * scale]
  const first = Math.max(0, Math.floor((scrollTop - top) / pitch) - 1)
  const end = Math.max(first, Math.ceil((scrollTop + viewportHeight - top) / pitch))
  const shown = data.phase === 'ready' ? data.rows : []
  return (searching ? rowsMatching(data.rows, query) : shown).slice(first, end).map(rowAssetKey)
}
