/*
 * Reads and saves two kinds of choices in a person's settings. Privacy is replaced as a whole and
 * guarded by a revision, so a phone with an old copy is refused. Notifications are changed one
 * kind at a time or by a master switch, without a revision.
 */
import * as v from 'valibot'
import { NOTIFICATION_KIND_NAMES } from '@/features/social/inbox/notification-kinds'
import { checked } from '../promo/checked'
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import { settingsOf, type AccountSettings } from './account-settings'

/** Choices that only newer versions of the app know are kept as they are. */
const choicesSchema = v.looseObject({
  profileVisibility: v.picklist(['everyone', 'friends', 'private']),
  dmPermission: v.picklist(['everyone', 'mutual_friends', 'friends', 'off']),
  followFansVisibility: v.picklist(['all', 'following_only', 'fans_only', 'private']),
  defaultWorkVisibility: v.picklist(['public', 'friends', 'private']),
  personalizedRecommendations: v.boolean(),
  expectedRevision: v.number(),
})
/**
 * A kind outside the known names is refused, so the stored set holds no stray ones through this
 * route.
 */
const subscriptionSchema = v.object({ kind: v.picklist(NOTIFICATION_KIND_NAMES), subscribed: v.boolean() })

/**
 * Lists every known kind with true or false, so the app needn't work out what is missing from the
 * set.
 */
const describeNotifications = ({ notifications: { enabled, subscribed } }: AccountSettings) => ({
  enabled,
  items: NOTIFICATION_KIND_NAMES.map((kind) => ({ kind, subscribed: subscribed.has(kind) })),
})

const PRIVACY = '/api/v1/privacy/preferences'
const NOTIFICATIONS = '/api/v1/notifications/preferences'

export const preferenceRoutes: Routes = {
  [`GET ${PRIVACY}`]: signedIn(({ world, account }) => success(settingsOf(world, account.userId).privacy)),
  /** Nobody overwrites what they haven't seen. */
  [`PUT ${PRIVACY}`]: signedIn(({ world, account, body }) => {
    // The expected revision only serves the comparison and is split off, so it isn't stored among
    // the choices.
    const { expectedRevision, ...choices } = checked(choicesSchema, body)
    const settings = settingsOf(world, account.userId)
    const { revision } = settings.privacy
    // If two phones have read revision 3 and one saves, the stored revision is 4. The other still
    // sends 3 and has to read again.
    if (expectedRevision !== revision) {
      throw new Refusal(409, 'privacy_preferences_revision_conflict', '隐私设置已在其他设备更新')
    }
    // Revision and time come after the spread, so values of those names in the body can't win. A
    // choice missing from the body isn't carried over from the old settings.
    settings.privacy = { ...choices, revision: revision + 1, updatedAt: new Date().toISOString() }
    return success(settings.privacy)
  }),

  [`GET ${NOTIFICATIONS}`]: signedIn(({ world, account }) =>
    success(describeNotifications(settingsOf(world, account.userId))),
  ),
  [`PUT ${NOTIFICATIONS}`]: signedIn(({ world, account, body }) => {
    const { kind, subscribed } = checked(subscriptionSchema, body)
    const { notifications } = settingsOf(world, account.userId)
    // Setting the same choice twice changes nothing, as the kinds are in a set.
    if (subscribed) notifications.subscribed.add(kind)
    else notifications.subscribed.delete(kind)
    return success({ kind, subscribed })
  }),
  [`PUT ${NOTIFICATIONS}/master`]: signedIn(({ world, account, body }) => {
    const { enabled } = checked(v.object({ enabled: v.boolean() }), body)
    // The set of kinds is left alone, so switching back on brings back the same choices.
    settingsOf(world, account.userId).notifications.enabled = enabled
    return success({ enabled })
  }),
}
