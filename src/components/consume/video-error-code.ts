/** A video's error as platforms report it. None of it can be relied on. */
export interface VideoErrorEvent {
  readonly detail?: { readonly errMsg?: unknown; readonly errCode?: unknown }
}

/** The phone wants a tap before it plays: the video waits, and nothing is wrong with it. */
export const START_REFUSED = 'video_error_html5_play_rejected'

const REFUSED = /(^|\D)403(?!\d)/
const PLAIN_CODE = /^[\w-]{1,40}$/

/** "http_403" and "auth_expired" mean that the address is used up; a new one may help. */
export function videoErrorCodeOf(event: VideoErrorEvent | undefined): string {
  const { errMsg, errCode } = event?.detail ?? {}
  if (typeof errMsg === 'string' && REFUSED.test(errMsg)) return 'http_403'
  if (errCode === 'http_403' || errCode === 'auth_expired') return errCode
  if (typeof errCode === 'number' && Number.isFinite(errCode)) return `video_error_${errCode}`
  return typeof errCode === 'string' && PLAIN_CODE.test(errCode) ? `video_error_${errCode}` : 'video_error'
}
