import { onScopeDispose, shallowRef } from 'vue'
import { captureSessionCurrency } from '@/features/account/session-currency'
import { useVisitor } from '@/features/account/use-visitor'
import { fetchPremierePublicDetail } from '../premiere-entry-api'
import { loadPremiereDramaDetail } from '../detail/premiere-presentation'

/** A browser keeps few connections: a tap on a ticket mustn't wait behind its pictures. */
const AT_ONCE = 3

/** The covers of the premieres that are in view, in that order. Each is looked for once. */
export function usePremiereCovers() {
  const covers = shallowRef<Readonly<Record<string, string>>>({})
  const asked = new Set<string>()
  let waiting: string[] = []
  let running = 0

  // Guests see no tickets, and so no covers.
  useVisitor({
    forget() {
      covers.value = {}
      asked.clear()
      waiting = []
    },
  })
  onScopeDispose(() => void (waiting = []))

  async function load(premiereId: string): Promise<void> {
    const isCurrent = captureSessionCurrency()
    const detail = await fetchPremierePublicDetail({ premiereId })
    if (!detail.ok || !isCurrent()) return
    const coverUrl = detail.data.coverUrl ?? (await loadPremiereDramaDetail(detail.data, isCurrent))?.coverUrl
    if (coverUrl && isCurrent()) covers.value = { ...covers.value, [premiereId]: coverUrl }
  }

  async function loadNext(): Promise<void> {
    if (running >= AT_ONCE) return
    const premiereId = waiting.shift()
    if (premiereId === undefined) return
    running += 1
    await load(premiereId)
    running -= 1
    void loadNext()
  }

  return {
    covers,
    focus(premiereId: string): void {
      if (asked.has(premiereId)) return
      asked.add(premiereId)
      waiting.push(premiereId)
      void loadNext()
    },
  }
}
