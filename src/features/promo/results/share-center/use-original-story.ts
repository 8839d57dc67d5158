import { computed, shallowRef } from 'vue'
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { captureSessionCurrency } from '@/features/account/session-currency'
import type { PromoOriginalStory, PromoVideoMeta } from '../../creations/promo-video'
import { findOriginalStory } from './find-original-story'

interface HeldStory {
  story: PromoOriginalStory
  ownerUserId: string | null
  isSameSession: () => boolean
}

const isSignedIn = (userId: string | null): boolean => getConsumerLoginIdentity()?.userId === userId

/** Of a story that its owner keeps to themselves, nobody else sees even the title. */
const maySee = ({ story, ownerUserId, isSameSession }: HeldStory): boolean =>
  isSameSession() && (ownerUserId ? isSignedIn(ownerUserId) : story.state !== 'private')

/** The story that a video was made from, for as long as the signed-in person may see it. */
export function useOriginalStory() {
  const held = shallowRef<HeldStory>()
  /** Moves whenever a lookup under way is no longer wanted. */
  let lookup = 0

  function offer(next: HeldStory): void {
    if (!maySee(next)) return
    const keeps = held.value && held.value.story.state !== 'error' && maySee(held.value)
    if (next.story.state !== 'error' || !keeps) held.value = next
  }

  const stopLookup = (): void => void (lookup += 1)

  return {
    story: computed(() => held.value?.story),
    stopLookup,
    /** Takes the story that came with the video, or looks for it. */
    async showFor(video: PromoVideoMeta): Promise<void> {
      stopLookup()
      const own = lookup
      const facts = { ownerUserId: video.ownerUserId, isSameSession: captureSessionCurrency() }
      const story = video.originalStory ?? (await findOriginalStory(video))
      if (own === lookup && story) offer({ ...facts, story })
    },
    drop(): void {
      stopLookup()
      held.value = undefined
    },
    /** Somebody else may have signed in. */
    dropForeign(): void {
      if (held.value && !maySee(held.value)) held.value = undefined
    },
    current: (): PromoOriginalStory | undefined => (held.value && maySee(held.value) ? held.value.story : undefined),
  }
}
