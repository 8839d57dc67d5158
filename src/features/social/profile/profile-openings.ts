/*
 * Finds the right page for a tapped work or premiere and opens it. Each tap passes through
 * openGuarded, which lets one search run at a time and drops its result once the page was left or
 * the scope has changed. Owners get the detail pages; visitors are taken closer to the content,
 * which may need requests first. A search answers null when there is nothing to open, and that
 * becomes a toast.
 */
import type { ProfileWork } from '@/features/consume/content/profile-page'
import { isContentCardAvailable } from '@/features/consume/content/public-content-card'
import { fetchReleaseConsumption } from '@/features/consume/content/release-consumption'
import { claimPremiereEntry } from '@/features/launch/hub/ticket-claim'
import { launchPageOf } from '@/features/launch/launch-targets'
import { fetchPremierePublicDetail } from '@/features/launch/premiere-entry-api'
import { withQuery } from '@/lib/query'
import { showToast } from '@/platform/messages'
import { openPage } from '@/platform/page-host'
import type { PublicPremiereItem } from './public-premieres'

const ROOM = '/pages/launch/conference-room'

type Check = () => boolean

/** Opens one thing at a time. What is found after the page was left opens nothing. */
export function createProfileOpenings(captureScope: () => Check) {
  // Grows with each opening and each leave, so a search can tell whether it is still the latest.
  let visit = 0
  let isOpening = false

  async function openGuarded(find: (isCurrent: Check) => Promise<string | null>): Promise<void> {
    if (isOpening) return
    isOpening = true
    const [own, isSameScope] = [(visit += 1), captureScope()]
    const isCurrent: Check = () => own === visit && isSameScope()
    const route = await find(isCurrent)
    // Only the latest search may free the flag. If search 1 is left (visit 2) and search 3 begins,
    // the late end of 1 must not make room for another beside 3.
    if (own === visit) isOpening = false
    if (!isCurrent()) return
    const outcome = route ? await openPage(route) : undefined
    // No route and a "failed" outcome are told; an opening that ended for another reason stays
    // silent.
    const hasFailed = !outcome || (!outcome.ok && outcome.reason === 'failed')
    if (hasFailed) showToast({ text: '暂时无法打开该作品，请稍后重试' })
  }

  return {
    /** The page is hidden: nobody waits any more. */
    leave(): void {
      // Outdates the running search and frees the flag at once, so a tap after the return needn't
      // wait for the old answer.
      visit += 1
      isOpening = false
    },
    async openWork(card: ProfileWork, isOwn: boolean): Promise<void> {
      if (!isContentCardAvailable(card)) return
      // A work card carries no premiere id to open, unlike the items that openPremiere gets.
      if (card.contentKind === 'premiere') return void showToast({ text: '缺少首映场次标识，暂不能打开' })
      await openGuarded(() => findWorkPage(card, isOwn))
    },
    async openPremiere({ premiereId }: PublicPremiereItem, isOwn: boolean): Promise<void> {
      const detail = launchPageOf({ kind: 'premiere-drama-detail', premiereId })
      if (detail)
        await openGuarded(async (isCurrent) => (isOwn ? detail : findPremierePage(premiereId, detail, isCurrent)))
    },
  }
}

async function findWorkPage({ releaseId, contentKind }: ProfileWork, isOwn: boolean): Promise<string | null> {
  if (contentKind === 'novel') {
    return withQuery(`/pages/consume/${isOwn ? 'novel-detail' : 'novel-read-content'}`, { releaseId })
  }
  if (contentKind === 'promo_video') {
    // Only visitors get play=1.
    return withQuery('/pages/consume/promo-video-detail', { releaseId, play: isOwn ? '' : '1' })
  }
  // Kinds not handled above end as null, and so in the toast.
  if (contentKind !== 'drama') return null
  const detail = withQuery('/pages/consume/drama-detail', { releaseId })
  return isOwn ? detail : findEpisode(releaseId, detail)
}

async function findEpisode(releaseId: string, detail: string): Promise<string | null> {
  const result = await fetchReleaseConsumption(releaseId)
  if (!result.ok) return null
  const { card, capability } = result.data
  // The answer must be about the very release that was asked for, still be a drama and still be
  // available; otherwise nothing is opened.
  const isMeant = card.releaseId === releaseId && card.contentKind === 'drama' && isContentCardAvailable(card)
  if (!isMeant) return null
  // Blank ids are skipped: ["", "e1"] gives e1. If the capability isn't ready or has no usable id,
  // the detail page is opened instead.
  const episodeId = capability.state === 'ready' && capability.componentIds.find((id) => id.trim())
  return episodeId ? withQuery('/pages/consume/player', { releaseId, episodeId }) : detail
}

/** To one's seat if there is one, else among the viewers; to its page when nothing is on. */
async function findPremierePage(premiereId: string, detail: string, isCurrent: Check): Promise<string> {
  const result = await fetchPremierePublicDetail({ premiereId })
  // Checked before the claim below, so somebody who has left claims nothing. The detail route
  // returned then is dropped by openGuarded.
  if (!isCurrent() || !result.ok || result.data.state !== 'live') return detail
  const visit = { role: 'viewer', fromProfile: '1' }
  const { viewerEntryAction: action } = result.data
  // Without a seat to check in to or enter, one joins the room as a viewer and no ticket is
  // claimed.
  if (action !== 'check_in' && action !== 'enter') return withQuery(ROOM, { premiereId, ...visit })
  const entry = await claimPremiereEntry(premiereId, isCurrent, 'screening')
  // The premiere may have ended between the two requests, so its state is checked again.
  if (!entry.ok || entry.data.premiereState !== 'live') return detail
  const { ticketId, entryAction, ticketState } = entry.data
  // Only a ticket that is already seated leads straight into the room; others go through the
  // lobby, or to the detail page if the lobby has no route.
  if (entryAction === 'enter' && ticketState === 'seated') return withQuery(ROOM, { premiereId, ticketId, ...visit })
  return launchPageOf({ kind: 'conference-lobby', premiereId, ticketId, fromProfile: true }) ?? detail
}
