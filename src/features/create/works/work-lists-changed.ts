import { createListeners } from '@/lib/listeners'
import type { MineResourceKind } from './mine/mine-resource-kinds'

export type WorkListKind = MineResourceKind

const listeners = createListeners<[kinds: readonly WorkListKind[]]>()

/** Call it after a change to a work, with the lists that it stands in: they load again. */
export const notifyWorkListsChanged = (...kinds: WorkListKind[]): void => listeners.tell(kinds)
export const onWorkListsChanged = listeners.add
