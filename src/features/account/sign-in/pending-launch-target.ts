/**
 * A premiere application was asked for before the sign-in. Holds the session generation of the sign-in that followed; the
 * premiere tab opens its work picker once for that very session.
 */
export const pendingLaunchTarget: { generation?: number } = {}

export const CONFERENCE_APPLY_ROUTE = '/pages/launch/conference?entry=apply'
