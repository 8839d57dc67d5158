/*
 * Offers the teller the version named by the page's address. `expect` judges the address and keeps
 * the wanted version, `show` looks it up and fills `candidate`, and `ask` hands that to the
 * adoption dialogue, whose `confirm` sends it. Leaving raises a visit number, which outdates
 * lookups and confirmations still on their way.
 */
import { shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { fetchCode } from '@/platform/late-code'
import { showToast } from '@/platform/messages'
import { redirectPage, tryUsePage } from '@/platform/page-host'
import type { OfferedVersion } from '../adoption/adoption-candidate'
import { useStoryAdoption, type AdoptionTarget } from '../adoption/use-story-adoption'
import type { ReaderSource } from '../reader-source'

/** Most readers read what others have published. */
const loadService = () => import('../adoption/adoption-candidate')

/** Lets the teller of a story adopt the version that they are reading. */
export function createManuscriptAdoption() {
  const page = tryUsePage()
  const candidate = shallowRef<AdoptionTarget>()
  let offered: OfferedVersion | undefined
  let visits = 0

  // An answer counts only if neither the visit nor the signed-in session has changed since this
  // call.
  function captureVisit(): () => boolean {
    const own = visits
    const isSameSession = captureSessionCurrency()
    return () => own === visits && isSameSession()
  }

  const adoption = useStoryAdoption({
    confirm: async (assetId, draftSequence) => (await fetchCode(loadService)).adoptVersion(assetId, draftSequence),
    captureValidity: captureVisit,
    notify: (text) => void showToast({ text }),
    // It was looked at and taken: nobody goes back to it from here.
    navigate: (url) => void redirectPage(page, url),
  })

  function leave(): void {
    visits += 1
    candidate.value = undefined
    adoption.reset()
  }

  return {
    candidate,
    target: adoption.target,
    confirming: adoption.confirming,
    close: adoption.close,
    confirm: adoption.confirm,
    leave,
    /** The page was opened to look at one version. */
    expect(source: ReaderSource, { storyPreview, storyId = '', draftSequence = '' }: Record<string, string>): void {
      const isWanted = storyPreview === '1' && source.kind === 'manuscript'
      // Fifteen digits at most keep the number within what JavaScript holds exactly.
      const isNamed = storyId.trim() !== '' && /^\d{1,15}$/.test(draftSequence)
      const version = isNamed ? { storyId, draftSequence: Number(draftSequence) } : {}
      // Both names or neither: with no story and no draft number only the asset is kept, but a
      // story id without a draft number offers nothing.
      offered =
        isWanted && (isNamed || !(storyId || draftSequence)) ? { assetId: source.novelId, ...version } : undefined
    },
    async show(): Promise<void> {
      // This must come before the visit is captured, since it raises the number that the capture
      // compares.
      leave()
      const target = offered
      if (!target) return
      const isCurrent = captureVisit()
      // If the code can't be loaded, the result is undefined and the page simply shows no offer.
      const found = await loadService().then(
        (service) => service.findAdoptable(target),
        () => undefined,
      )
      if (isCurrent()) candidate.value = found
    },
    ask(): void {
      if (candidate.value) adoption.request(candidate.value)
    },
    forget(): void {
      offered = undefined
      leave()
    },
  }
}
