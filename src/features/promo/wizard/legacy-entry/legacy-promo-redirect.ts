import { readonly, shallowRef } from 'vue'
import { detailPromoCreationRoute } from '@/features/consume/detail/work-routes'
import { goBackOr, onLoad, redirectPage, relaunchPage, tryUsePage } from '@/platform/page-host'

type Query = Readonly<Record<string, string | undefined>>

function targetOf({ workId, novelId, novelVersionId, source }: Query): string {
  return detailPromoCreationRoute({
    workId: workId?.trim() || novelId?.trim() || '',
    versionId: novelVersionId?.trim() ?? '',
    origin: source?.trim() === 'create' ? 'create' : 'mine',
  })
}

/** Pages of earlier ways to a promo video lead to the one of today, with the story that they were opened for. */
export function createLegacyPromoRedirect() {
  const page = tryUsePage()
  const failed = shallowRef(false)
  let target = ''

  async function retry(): Promise<void> {
    if (!target) return
    failed.value = false
    const outcome = await redirectPage(page, target)
    // A page that was held back on purpose opens later, and its guard has said why.
    failed.value = !outcome.ok && outcome.reason !== 'intercepted'
  }

  return {
    failed: readonly(failed),
    redirect(query: Query = {}): Promise<void> {
      target = targetOf(query)
      return retry()
    },
    retry,
    async back(): Promise<void> {
      await goBackOr(() => relaunchPage('/pages/me/mine-home', { tab: 'novels' }))
    },
  }
}

export function useLegacyPromoRedirect() {
  const redirect = createLegacyPromoRedirect()
  onLoad((query) => void redirect.redirect(query))
  return redirect
}
