import type { EngagementKind } from '../../content/engagement-cache'

const WORDS: Record<EngagementKind, string> = { like: '点赞', favorite: '收藏' }

/** What a like or favourite button says. `isUnconfirmed`: nobody knows whether the server has taken the last change. */
export function engagementButtonLabels(kind: EngagementKind, isSet = false, isUnconfirmed = false) {
  const label = isUnconfirmed ? `核对${WORDS[kind]}` : WORDS[kind]
  return {
    label,
    spoken: isSet && !isUnconfirmed ? `取消${WORDS[kind]}` : label,
    pressed: isUnconfirmed ? undefined : isSet,
  }
}
