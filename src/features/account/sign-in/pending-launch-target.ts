/**
 * A premiere was asked for on another page, or before the sign-in. Holds the session generation in which it was, or that
 * followed; the premiere tab opens its work picker once for that very session.
 */
export const pendingLaunchTarget: { generation?: number } = {}

export const CONFERENCE_APPLY_ROUTE = '/pages/launch/conference?entry=apply'
