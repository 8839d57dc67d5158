export type WorkListKind = 'premieres' | 'dramas' | 'promos' | 'novels' | 'profile'

type WorkListsListener = (kinds: readonly WorkListKind[]) => void

function createWorkListsBroadcast() {
  const listeners = new Set<WorkListsListener>()
  return {
    notify(...kinds: WorkListKind[]): void {
      for (const listener of listeners) listener(kinds)
    },
    subscribe(listener: WorkListsListener): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
  }
}

const workLists = createWorkListsBroadcast()

/** Whoever changes a work names the lists that it stands in; they load again. */
export const notifyWorkListsChanged = workLists.notify
export const onWorkListsChanged = workLists.subscribe
