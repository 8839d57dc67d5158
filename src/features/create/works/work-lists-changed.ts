import { createListeners } from '@/lib/listeners'

export type WorkListKind = 'premieres' | 'dramas' | 'promos' | 'novels' | 'profile'

const listeners = createListeners<[kinds: readonly WorkListKind[]]>()

/** Whoever changes a work names the lists that it stands in; they load again. */
export const notifyWorkListsChanged = (...kinds: WorkListKind[]): void => listeners.tell(kinds)
export const onWorkListsChanged = listeners.add
