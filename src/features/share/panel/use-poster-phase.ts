/*
 * Takes the share picture from its first request to the point where it can be measured. open
 * either lets the page make the picture or reads the content through the session; the poster is
 * then computed from that content, with the page's own values as a fallback. Both a session check
 * and a counter keep late answers out of the state.
 */
import { computed, reactive } from 'vue'
import { DEFAULT_AVATAR_PATH } from '@/lib/avatar-fallback'
import { settleWithin } from '@/lib/settle-within'
import { buildShareCaption, defaultShareStats } from '../share-caption'
import { shareKindOf } from '../share-kinds'
import type { NativeShareProps } from './native-share-types'
import type { ShareSession } from './use-share-session'

const CONTENT_TIMEOUT_MS = 10_000

/** The picture of what is shared, from the first question for its content until it stands on screen. */
export function usePosterPhase(props: NativeShareProps, session: ShareSession) {
  const state = reactive({
    phase: 'closed' as 'closed' | 'preparing' | 'measuring' | 'visible',
    isPreparing: false,
    message: '',
  })
  // Raised by each reading and by close, so an older reading finds another number and writes
  // nothing.
  let attempt = 0

  // Always complete, even before the content arrives: a missing cover falls back to the page's
  // cover, then to a default picture.
  const poster = computed(() => {
    const kindLabel = session.kindLabel.value
    const { isPerson, posterText } = shareKindOf(kindLabel)
    const { content, caption } = session.state
    const defaultCover = isPerson ? DEFAULT_AVATAR_PATH : '/static/mine-ui/default-cover.png'
    return {
      title: buildShareCaption(props.title, kindLabel, caption),
      description: posterText ?? (content?.description || props.subtitle || ''),
      kindLabel,
      coverUrl: content?.coverUrl || props.shareCover?.coverUrl || defaultCover,
      shareUrl: session.inviteLink.value,
      stats: content?.posterStats ?? defaultShareStats(undefined, undefined),
    }
  })

  function close(): void {
    attempt += 1
    Object.assign(state, { phase: 'closed', isPreparing: false, message: '' })
  }

  async function open(): Promise<void> {
    // A second tap is ignored while the picture is open or being made, and a guest is stopped by
    // the session.
    if (state.phase !== 'closed' || state.isPreparing || !session.checkSignedIn()) return
    if (!props.posterAction) {
      state.phase = 'preparing'
      return readContent()
    }
    const isCurrent = session.capture()
    state.isPreparing = true
    // A failure ends like a success here: the button is only freed again.
    await props.posterAction('save').catch(() => undefined)
    if (isCurrent()) state.isPreparing = false
  }

  async function readContent(isFresh = false): Promise<void> {
    const isSession = session.capture()
    const current = ++attempt
    const isCurrent = (): boolean => isSession() && current === attempt && state.phase !== 'closed'
    // An old message goes away as a retry begins.
    Object.assign(state, { isPreparing: true, message: '' })
    let message = ''
    try {
      const reading = Promise.resolve(session.loadContent(isFresh))
      const content = await settleWithin(reading, CONTENT_TIMEOUT_MS, () => new Error('timeout'))
      // Content that isn't available is an answer, not an error, and gets its own message.
      if (content && !content.available) message = '分享内容暂不可查看，请重试'
    } catch {
      message = '分享内容读取失败，请重试'
    }
    // After close or a change of session the flag and the message belong to somebody else.
    if (!isCurrent()) return
    Object.assign(state, { isPreparing: false, message })
    // A failed reading moves on too, with its message set. A repeated reading from a later phase
    // leaves the phase alone, so the picture stays where it is.
    if (state.phase === 'preparing') state.phase = 'measuring'
  }

  return { state, poster, open, close, readContent }
}
