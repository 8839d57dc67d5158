/*
 * Lists the sessions of the signed-in person and ends one of them by its id.
 */
import { Refusal, success } from '../replies'
import { signedIn, type Routes } from '../router'
import { findSession } from '../sessions'

export const deviceRoutes: Routes = {
  'GET /api/v1/auth/sessions': signedIn(({ world, account, request }) => {
    // Compared by identity below, so at most one entry is marked as current.
    const current = findSession(world, request)
    const own = [...world.sessions.values()].filter(({ userId }) => userId === account.userId)
    return success(
      own.map((session) => ({
        sessionId: session.id,
        deviceLabel: session.device?.label ?? null,
        platform: session.device?.platform ?? null,
        lastSeenAt: new Date(session.lastSeenAtMs).toISOString(),
        current: session === current,
      })),
    )
  }),
  'DELETE /api/v1/auth/sessions/:sessionId': signedIn(({ world, account, params }) => {
    const session = world.sessions.get(decodeURIComponent(params.sessionId ?? ''))
    // An unknown id gives undefined here, so a missing session and somebody else's get the same
    // 404.
    if (session?.userId !== account.userId) throw new Refusal(404, 'session_not_found', '该设备已退出')
    world.sessions.delete(session.id)
    return success({})
  }),
}
