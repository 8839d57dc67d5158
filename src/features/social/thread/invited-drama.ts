import { onMounted, shallowRef, type Ref } from 'vue'
import { shareConnections } from '@/features/share/share-connections'
import { titleInMarks } from '@/lib/work-title'

/** By their premieres. One's own message is drawn anew when it has arrived, and must not lose the name for a moment. */
const dramas = new Map<string, string>()

/** The drama that is shown at a premiere; '' while nobody knows. */
export function useInvitedDrama(premiereId: string): Readonly<Ref<string>> {
  const name = shallowRef(dramas.get(premiereId) ?? '')
  onMounted(async () => {
    if (name.value) return
    const premiere = await shareConnections.fetchPremiere?.(premiereId).catch(() => undefined)
    if (premiere) dramas.set(premiereId, titleInMarks(premiere.title))
    name.value = dramas.get(premiereId) ?? '首映礼'
  })
  return name
}
