import { clampShareText } from '@/features/share/share-caption'
import { buildShareLink, type ShareLink } from '@/features/share/share-link'
import { withoutAdditions } from '@/lib/routes/deep-link'

export interface SharedLink {
  /** What the sharer's panel put above the link: '' when it was sent alone. */
  caption: string
  target: ShareLink
}

/** Nothing for a message that holds more than one of this app's links and its caption: it is shown as text. */
export function readSharedLink(text: string): SharedLink | null {
  const lines = text.trim().split(/\r?\n/)
  // Words that somebody has written behind the link are no addition: they stay to be read.
  const address = (lines.at(-1) ?? '').replace(/^[!-~]+$/, withoutAdditions)
  const target = lines.length <= 2 ? buildShareLink(address) : null
  const caption = lines.length === 2 ? (lines[0] ?? '') : ''
  return target && clampShareText(caption) === caption ? { caption, target } : null
}
