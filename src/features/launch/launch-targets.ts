/*
 * Translates between premiere pages and their addresses in both directions. The parsers turn an
 * incoming query into ids or null, `launchPageOf` turns a target into a path under the same id
 * rule, and the openers hand that path to the page host. A refused id comes back as null or as a
 * failed outcome, not as an exception, so callers have to look at the result.
 */
import { withQuery } from '@/lib/query'
import { goBackOr, goUp, openPage, switchTab, type NavigationOutcome } from '@/platform/page-host'
import { showToast } from '@/platform/messages'
import { safeIdOrNull } from '@/lib/safe-id'

type LobbyVisit = { premiereId: string; ticketId: string; fromProfile?: true }

/** The pages of a premiere that others lead to. */
export type LaunchTarget =
  | { kind: 'conference' | 'my-launches' }
  | { kind: 'conference-apply'; dramaId: string }
  | {
      kind:
        | 'premiere-drama-detail'
        | 'my-launch-detail'
        | 'invite-support'
        | 'invite-watch'
        | 'support'
        | 'premiere-poster'
        | 'premiere-report'
      premiereId: string
    }
  | ({ kind: 'conference-lobby' } & LobbyVisit)

type PageQuery = Readonly<Record<string, unknown>>

const PAGES = {
  conference: '/pages/launch/conference',
  'my-launches': '/pages/me/my-launches',
  'conference-apply': '/pages/launch/conference-apply',
  'premiere-drama-detail': '/pages/launch/premiere-drama-detail',
  'my-launch-detail': '/pages/me/my-launch-detail',
  'conference-lobby': '/pages/launch/conference-lobby',
  'premiere-poster': '/pages/launch/conference-premiere-poster',
  'premiere-report': '/pages/launch/conference-report',
  'invite-support': '/pages/launch/launch-invite-settings',
  'invite-watch': '/pages/launch/my-launch-invite-watch',
  support: '/pages/launch/support-h5',
} as const

/** The ids of a query that has exactly these keys; null for any other. */
function idsOf<Key extends string>(query: PageQuery, ...keys: Key[]): Record<Key, string> | null {
  const ids = keys.map((key) => [key, safeIdOrNull(query[key])])
  // Comparing the counts refuses unknown keys: `premiereId` with `visualSeed` makes two keys where
  // one is asked for, so the result is null even if the id is good.
  const isWhole = Object.keys(query).length === keys.length && ids.every(([, id]) => id !== null)
  return isWhole ? (Object.fromEntries(ids) as Record<Key, string>) : null
}

export function parsePremiereQuery(query: PageQuery = {}): { premiereId: string } | null {
  return idsOf(query, 'premiereId')
}

export function parseApplyQuery(query: PageQuery = {}): { dramaId: string } | null {
  return idsOf(query, 'dramaId')
}

export function parseLobbyQuery({ fromProfile, ...query }: PageQuery = {}): LobbyVisit | null {
  // `fromProfile` has been taken out of `query` by now; left in, it would be a third key and
  // `idsOf` would refuse the visit.
  const ids = idsOf(query, 'premiereId', 'ticketId')
  if (!ids || (fromProfile !== undefined && fromProfile !== '1')) return null
  return fromProfile ? { ...ids, fromProfile: true } : ids
}

/** Null when an id can't stand in an address. */
export function launchPageOf({ kind, ...query }: LaunchTarget): string | null {
  // The default lets `fromProfile` be taken from targets that don't have it. What remains are ids,
  // and each must pass the check below.
  const { fromProfile, ...ids } = { fromProfile: undefined, ...query }
  if (Object.values(ids).some((id) => safeIdOrNull(id) === null)) return null
  // True becomes 1; undefined stays undefined and leaves no parameter in the address.
  return withQuery(PAGES[kind], { ...ids, fromProfile: fromProfile && 1 })
}

export async function openLaunchTarget(target: LaunchTarget): Promise<NavigationOutcome> {
  const page = launchPageOf(target)
  if (!page) return { ok: false, reason: 'failed' }
  if (target.kind === 'conference') return switchTab(page)
  return openPage(page, {}, target.kind === 'conference-lobby' ? 'slide-in-right' : undefined)
}

/** A page that a link has opened makes way for the other one: else the way back would go round between them. */
export const backOrOpenLaunchTarget = (target: { kind: 'conference' | 'my-launches' }): Promise<NavigationOutcome> =>
  target.kind === 'conference' ? goBackOr(() => openLaunchTarget(target)) : goUp(PAGES[target.kind])

export async function openCreateTab(): Promise<void> {
  if (!(await switchTab('/pages/create/create-entry')).ok) showToast({ text: '创作页暂时无法打开，请稍后重试' })
}

/** As it stands, or nothing: blanks around it are no part of an id. */
export function exactStringField(query: PageQuery, key: string): string {
  const value = query[key]
  // ' p1' gives an empty string, not 'p1', and so does a repeated parameter that arrives as an
  // array.
  return typeof value === 'string' && value === value.trim() ? value : ''
}

/**
 * A title of blanks counts as missing: '  ', null, ' A ' gives 'A'. `??` alone would stop at the
 * empty string.
 */
export const dramaTitleOrPending = (...titles: (string | null | undefined)[]): string =>
  titles.map((title) => title?.trim()).find(Boolean) ?? '作品信息待同步'

/**
 * Rounding up lets the first move count: 0 is level 0, 1 is already level 1.
 */
const MOVED_FOR_A_LEVEL = 43
/** From 0 to 10. */
export const movedLevel = (movedCount: number): number => Math.min(10, Math.ceil(movedCount / MOVED_FOR_A_LEVEL))
