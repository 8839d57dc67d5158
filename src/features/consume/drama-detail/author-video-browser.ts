/*
 * Keeps the state of a panel that lists the other playable dramas of an author, beginning with the
 * one it was opened from. Opening resets the panel, shows that drama alone and then asks for the
 * author's profile. The answer is filtered and merged into the state, and each change is passed to
 * the changed callback. A running number marks the newest request, so answers that arrive after
 * closing, reopening or asking again are ignored.
 */
import type { PublicContentCard } from '../content/public-content-card'
import { isPlayableDrama } from '../detail/detail-prefetch'

export interface AuthorVideo extends PublicContentCard {
  publishedAt?: string | null
}

export interface AuthorVideoBrowserState {
  visible: boolean
  /** The drama that the browser was opened from comes first. */
  items: readonly AuthorVideo[]
  loading: boolean
  message: string
}

type AuthorProfile =
  | { ok: true; data: { userId: string; cards: readonly AuthorVideo[] } }
  | { ok: false; status?: number | null }

export interface AuthorVideoBrowserOptions {
  loadProfile(userId: string): Promise<AuthorProfile>
  changed(state: AuthorVideoBrowserState): void
}

export const CLOSED_BROWSER: AuthorVideoBrowserState = { visible: false, items: [], loading: false, message: '' }

const REFUSED = [401, 403, 404]
const REFUSED_MESSAGE = '其他视频暂不可访问。'
const RETRY_MESSAGE = '其他视频暂时无法加载，请重试。'

/** The other dramas of a drama's author. */
export function createAuthorVideoBrowser({ loadProfile, changed }: AuthorVideoBrowserOptions) {
  let state = CLOSED_BROWSER
  let opened: PublicContentCard | undefined
  let latest = 0

  function change(changes: Partial<AuthorVideoBrowserState>): void {
    state = { ...state, ...changes }
    changed(state)
  }

  function close(): void {
    // Outdates a request that is still running, so its answer can't fill a closed panel.
    latest += 1
    opened = undefined
    change(CLOSED_BROWSER)
  }

  function open(card: PublicContentCard): void {
    // Resets loading as well; otherwise the guard in load would stop the request for the new
    // drama.
    close()
    if (!isPlayableDrama(card)) return
    opened = card
    change({ visible: true, items: [card] })
    void load()
  }

  async function load(): Promise<void> {
    const card = opened
    if (!card || state.loading) return
    // Nobody can be asked for the works of somebody who wants to stay unknown.
    if (!card.ownerUserId || card.ownerUserId.startsWith('anon:')) return
    latest += 1
    const own = latest
    change({ loading: true, message: '' })
    // A rejected call becomes a failure without a status, which readAnswer turns into the message
    // to try again.
    const profile = await loadProfile(card.ownerUserId).catch((): AuthorProfile => ({ ok: false }))
    if (own !== latest) return
    change({ loading: false, ...readAnswer(card, profile) })
  }

  function selection(releaseId: string): AuthorVideo | null {
    return state.items.find((item) => item.releaseId === releaseId && isPlayableDrama(item)) ?? null
  }

  /** Asks for what hasn't come, also while it is on its way. */
  function askAgain(): void {
    if (!state.loading && !state.message) return
    // Clearing the flag lets load past its guard, and the new number it takes outdates the request
    // still on its way.
    change({ loading: false })
    void load()
  }

  return { open, close, retry: load, askAgain, selection, getSnapshot: () => state }
}

function readAnswer(card: PublicContentCard, profile: AuthorProfile): Partial<AuthorVideoBrowserState> {
  if (!profile.ok) {
    // A missing status counts as 0 and so isn't a refusal. A refusal cuts the list back to the
    // opened drama, while other failures leave the items as they are.
    return REFUSED.includes(profile.status ?? 0)
      ? { items: [card], message: REFUSED_MESSAGE }
      : { message: RETRY_MESSAGE }
  }
  const { userId, cards } = profile.data
  if (userId !== card.ownerUserId) return { items: [card], message: RETRY_MESSAGE }
  // Keyed by release id: a repeated drama keeps its first position but takes its last record.
  const others = new Map(
    cards
      .filter((other) => other.ownerUserId === userId && other.releaseId !== card.releaseId && isPlayableDrama(other))
      .map((other) => [other.releaseId, other]),
  )
  return { items: [card, ...others.values()], message: '' }
}
