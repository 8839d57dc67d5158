/*
 * Holds what each user has chosen about privacy, notifications and closing the account, and hands
 * it out through `settingsOf`. That function creates the defaults on first use and returns the
 * stored object itself, so callers change settings by writing to it.
 */
import { NOTIFICATION_KIND_NAMES, type NotificationKind } from '@/features/social/inbox/notification-kinds'

export interface PrivacyChoices {
  profileVisibility: 'everyone' | 'friends' | 'private'
  dmPermission: 'everyone' | 'mutual_friends' | 'friends' | 'off'
  followFansVisibility: 'all' | 'following_only' | 'fans_only' | 'private'
  defaultWorkVisibility: 'public' | 'friends' | 'private'
  personalizedRecommendations: boolean
}

export interface Closure {
  closureId: string
  state: 'cooling_off' | 'executing' | 'completed' | 'cancelled' | 'blocked'
  coolingOffEndsAt: string
  revision: number
  reason: string | null
  blockedReason: string | null
}

/** What somebody has decided about their account. */
export interface AccountSettings {
  /**
   * Revision 0 with no update time means that the defaults have never been changed.
   */
  privacy: PrivacyChoices & { revision: number; updatedAt: string | null }
  notifications: { enabled: boolean; subscribed: Set<NotificationKind> }
  /** Proves for a while that the current number is theirs. */
  phoneProof?: { token: string; untilMs: number }
  /**
   * Absent until there is a closure; the defaults don't set one.
   */
  closure?: Closure
}

/**
 * Takes anything with a `settings` map, so it doesn't depend on the whole world. The defaults are
 * the most open choices, with all kinds of notification subscribed through a set of the user's
 * own.
 */
export function settingsOf({ settings }: { settings: Map<string, AccountSettings> }, userId: string): AccountSettings {
  const known = settings.get(userId) ?? {
    privacy: {
      profileVisibility: 'everyone',
      dmPermission: 'everyone',
      followFansVisibility: 'all',
      defaultWorkVisibility: 'public',
      personalizedRecommendations: true,
      revision: 0,
      updatedAt: null,
    },
    notifications: { enabled: true, subscribed: new Set(NOTIFICATION_KIND_NAMES) },
  }
  // Without this, changes to freshly made defaults would be lost at the next call.
  settings.set(userId, known)
  return known
}
