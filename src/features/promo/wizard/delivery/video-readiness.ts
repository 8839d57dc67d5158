/*
 * Tells whether a stored delivery's video is still being prepared, can be played or is
 * unavailable. A watcher starts a run for the active page; the run reads the video's data and asks
 * again on a timer until the outcome is clear. When a watched fact changes, the old run is ended
 * before a new one begins. Checking again goes the same way: it sends a retry if a failure left a
 * ticket, then raises a counter that the watcher follows.
 */
import { shallowRef, watch } from 'vue'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import {
  fetchPromoVideoMeta,
  nextPromoVodAttempt,
  retryPromoVod,
  type PromoVideoMeta,
  type PromoVodRetryTicket,
} from '../../creations/promo-video'
import type { PromoCreationRecord } from '../../creations/creation-record'

export type PromoDelivery = NonNullable<PromoCreationRecord['final_delivery']>

export interface FinishedVideo {
  /** The page is shown. */
  active: boolean
  ownerId: string
  delivery: PromoDelivery
}

const ASK_AGAIN_AFTER_MS = 10_000

/** However often it is asked for, one failure is retried once. */
function retryTicketOf(video: PromoVideoMeta, mediaId: string): PromoVodRetryTicket | undefined {
  const { mediaGeneration: generation, vodState, vodAttempt } = video
  // A retry needs a positive whole generation. Without a ticket, checking again only reads.
  if (generation === null || !Number.isSafeInteger(generation) || generation <= 0) return undefined
  return { mediaId, generation, attempt: nextPromoVodAttempt(vodState, vodAttempt) }
}

/** Follows a finished video until it can be played. */
export function useVideoReadiness(facts: FinishedVideo) {
  const readiness = shallowRef<'preparing' | 'ready' | 'unavailable'>('preparing')
  const ticket = shallowRef<PromoVodRetryTicket>()
  const isRetrying = shallowRef(false)
  // The number itself means nothing; raising it makes the watcher start a new run.
  const checks = shallowRef(0)

  const isOwner = (): boolean => getConsumerLoginIdentity()?.userId === facts.ownerId

  function follow({ asset_id: assetId, media_id: mediaId }: PromoDelivery & { state: 'stored' }): () => void {
    // Kept from the start of the run, so the answer is compared with the owner it was asked for.
    const { ownerId } = facts
    let isOver = false
    let timer: ReturnType<typeof setTimeout> | undefined

    async function check(refreshVod: boolean): Promise<void> {
      const answer = await fetchPromoVideoMeta({ assetId, refreshVod })
      // While the answer was on its way the run may have ended or the login changed; it must then
      // touch no state and set no timer.
      if (isOver || !isOwner()) return
      const video = answer.ok ? answer.data : undefined
      // A failed request leaves no video, so it ends as unavailable just like a film that belongs
      // to another owner, asset or medium. Neither gets a ticket.
      const isIt = video?.assetId === assetId && video.ownerUserId === ownerId && video.finalCutMediaId === mediaId
      if (!isIt || video.vodState === 'failed') {
        ticket.value = isIt ? retryTicketOf(video, mediaId) : undefined
        readiness.value = 'unavailable'
      } else if (video.vodState === 'ready' && video.assetUrl) readiness.value = 'ready'
      else timer = setTimeout(() => void check(true), ASK_AGAIN_AFTER_MS)
    }

    // The first check only reads; those from the timer also ask for a refresh.
    void check(false)
    return () => {
      // Both are needed: the flag stops an answer still on its way, and clearing the timer stops a
      // check that hasn't begun.
      isOver = true
      clearTimeout(timer)
    }
  }

  watch(
    // Getters, one by one: the page reads the same delivery again and again, which must not begin anew.
    [
      () => facts.active,
      () => facts.delivery.asset_id,
      () => facts.delivery.media_id,
      () => facts.ownerId,
      () => checks.value,
    ],
    (_, __, onCleanup) => {
      readiness.value = 'preparing'
      ticket.value = undefined
      const { active, delivery } = facts
      // A delivery that isn't stored sends no request and stays at preparing.
      if (active && delivery.state === 'stored') onCleanup(follow(delivery))
    },
    { immediate: true },
  )

  return {
    readiness,
    ticket,
    isRetrying,
    isOwner,
    async checkAgain(): Promise<void> {
      if (isRetrying.value || !isOwner()) return
      if (ticket.value) {
        isRetrying.value = true
        // How it went shows in what is read next.
        await retryPromoVod(facts.delivery.asset_id, ticket.value)
        isRetrying.value = false
      }
      // Raised only after the retry has come back, so the new run reads what came of it.
      checks.value += 1
    },
  }
}
