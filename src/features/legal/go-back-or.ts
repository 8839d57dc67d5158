import { goBack, type NavigationOutcome } from '@/platform/page-host'

/** For pages that a link or a reload may have opened alone: `open` leads on when nothing is below. */
export async function goBackOr(open: () => Promise<NavigationOutcome>): Promise<void> {
  const outcome = await goBack()
  if (!outcome.ok && outcome.reason === 'failed') await open()
}
