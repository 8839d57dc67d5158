import * as v from 'valibot'
import { navigateToLogin } from '@/features/account/session-guard'
import { decode } from '@/lib/decode'

const HOME = '/pages/consume/home'
const EMPTY_SCOPE = 'scopeKey must be non-empty'
const UNSAFE_ROUTE = 'returnRoute must be a safe internal /pages route'
const BAD_TARGET = 'invalid home danmaku return target'

const homeTargetSchema = v.object(
  {
    releaseId: v.pipe(v.string(BAD_TARGET), v.regex(/\S/, BAD_TARGET)),
    feedType: v.picklist(['recommend', 'follow'], BAD_TARGET),
    positionSeconds: v.pipe(v.number(BAD_TARGET), v.finite(BAD_TARGET), v.minValue(0, BAD_TARGET)),
  },
  BAD_TARGET,
)

const intentSchema = v.pipe(
  v.object({
    /** The surface and the video that the draft was written for. */
    scopeKey: v.pipe(v.string(EMPTY_SCOPE), v.regex(/\S/, EMPTY_SCOPE)),
    draft: v.string('draft must be a string'),
    returnRoute: v.pipe(
      v.string('returnRoute must be a string'),
      v.startsWith('/pages/', UNSAFE_ROUTE),
      v.excludes('://', UNSAFE_ROUTE),
    ),
    /** The place in the home feed to come back to. */
    homeTarget: v.optional(homeTargetSchema),
  }),
  v.check(({ homeTarget, returnRoute }) => !homeTarget || returnRoute === HOME, BAD_TARGET),
)

/** A danmaku that somebody wrote before signing in. */
export type DanmakuLoginIntent = Readonly<v.InferOutput<typeof intentSchema>>
export type HomeDanmakuLoginIntent = DanmakuLoginIntent & Required<Pick<DanmakuLoginIntent, 'homeTarget'>>

let stashed: DanmakuLoginIntent | null = null

/** Keeps the draft in the place of any other, and opens the sign-in page. Fails when the intent breaks a rule. */
export async function stashDanmakuLoginIntent(intent: DanmakuLoginIntent): Promise<void> {
  stashed = decode(intentSchema, intent)
  await navigateToLogin(stashed.returnRoute, { gate: true })
}

/** The first call empties the stash, also when the draft belongs to another video. */
export function consumeDanmakuLoginIntent(scopeKey: string): DanmakuLoginIntent | null {
  const intent = stashed
  stashed = null
  return intent?.scopeKey === scopeKey ? intent : null
}

/** For a surface that is not alone on its page: leaves the drafts of the others where they are. */
export function claimDanmakuLoginIntent(scopeKey: string): DanmakuLoginIntent | null {
  return stashed?.scopeKey === scopeKey ? consumeDanmakuLoginIntent(scopeKey) : null
}

/** Leaves the drafts of other surfaces where they are. */
export function consumeHomeDanmakuLoginIntent(): HomeDanmakuLoginIntent | null {
  if (!stashed?.homeTarget) return null
  const { homeTarget, ...intent } = stashed
  stashed = null
  return { ...intent, homeTarget }
}

export const discardHomeDanmakuLoginIntent = (): void => void consumeHomeDanmakuLoginIntent()
