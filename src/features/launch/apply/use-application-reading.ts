/*
 * Reads a drama's cover, its eligibility and the free slots into refs for the page. A full read
 * asks for all three, and the slots can be read again alone. Each caller passes isCurrent, and an
 * answer that comes after it turns false is dropped.
 */
import { shallowRef } from 'vue'
import { fetchOwnedDrama } from '@/features/create/publishing/dramas/drama-service'
import { chineseTextOr } from '@/lib/chinese-text'
import { createLatestRequestRunner } from '@/lib/latest-request'
import { fetchDramaEligibility, type DramaPremiereEligibility } from './drama-eligibility'
import { fetchPremiereSlots } from './premiere-application-api'
import type { PremiereSlotOffer } from './premiere-booking'

interface Cover {
  coverUrl: string | null
  coverMediaId: string | null
}

const NO_COVER: Cover = { coverUrl: null, coverMediaId: null }

/** What the server says before an author can apply: whether their drama may have a premiere, and which evenings are free. */
export function useApplicationReading(dramaId: string) {
  const cover = shallowRef<Cover | null>(null)
  const eligibility = shallowRef<DramaPremiereEligibility | null>(null)
  const slots = shallowRef<readonly PremiereSlotOffer[]>([])
  const slotError = shallowRef(false)
  const loadingSlots = shallowRef(false)
  // Two runners, so that reading only the slots again doesn't cancel a running eligibility check.
  const reads = createLatestRequestRunner()
  const slotReads = createLatestRequestRunner()

  function takeSlots(answer: Awaited<ReturnType<typeof fetchPremiereSlots>>): void {
    slotError.value = !answer.ok
    // A failed read raises the error flag but keeps the slots already shown.
    if (answer.ok) slots.value = answer.data
  }

  async function readCover(isCurrent: () => boolean): Promise<void> {
    const drama = await fetchOwnedDrama(dramaId)
    if (!isCurrent()) return
    // A failure keeps the earlier cover. If there was none, the empty cover replaces null, so a
    // finished read can be told from one still to come.
    const { coverUrl, coverMediaId } = drama.ok ? drama.data : (cover.value ?? NO_COVER)
    cover.value = { coverUrl, coverMediaId }
  }

  return {
    cover,
    eligibility,
    slots,
    slotError,
    loadingSlots,

    /** Gives the reason when it can't be said whether the drama may have a premiere. */
    async read(isCurrent: () => boolean): Promise<string | null> {
      // Not awaited: a slow cover doesn't hold up the answer on eligibility.
      void readCover(isCurrent)
      // What it would say is older.
      slotReads.abort()
      loadingSlots.value = false
      const { current, value } = await reads.run((signal) =>
        Promise.all([fetchDramaEligibility(dramaId, { signal }), fetchPremiereSlots({ signal })]),
      )
      if (!current || !isCurrent()) return null
      const [answer, offers] = value
      // Taken before eligibility is checked, so its failure doesn't cost the author the slots.
      takeSlots(offers)
      if (!answer.ok) return chineseTextOr(answer.message, '首映礼资格读取失败')
      eligibility.value = answer.data
      return null
    },

    async readSlots(isCurrent: () => boolean): Promise<void> {
      if (loadingSlots.value) return
      loadingSlots.value = true
      const { current, value } = await slotReads.run((signal) => fetchPremiereSlots({ signal }))
      if (!isCurrent()) return
      loadingSlots.value = false
      // A superseded read still ends the loading state, but its slots are not used.
      if (current) takeSlots(value)
    },

    /** Somebody else is here now. */
    reset(): void {
      reads.abort()
      slotReads.abort()
      cover.value = eligibility.value = null
      slots.value = []
      slotError.value = loadingSlots.value = false
    },
  }
}
