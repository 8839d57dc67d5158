const PATIENCE_MS = 20_000

/** Whether the messages before a step have been taken; "open" when nobody knows yet. */
export type Acceptance = 'taken' | 'refused' | 'open'

interface Entry<Group> {
  group: Group
  status: 'waiting' | 'accepted' | 'blocked'
}

export type AcceptanceGate<Group> = ReturnType<typeof createAcceptanceGate<Group>>

/**
 * Lets a step wait for the messages that were sent before it, until the server has taken them. A step that has waited too long is
 * announced later, by `onReady`. A refusal holds a step up once: asked for again, it goes on without the message.
 */
export function createAcceptanceGate<Group>(onReady: (group: Group) => void) {
  const entries = new Map<string, Entry<Group>>()
  const waiters = new Map<Group, Set<(found: Acceptance) => void>>()
  /** Their step was held up by a refusal. */
  const refused = new Set<Group>()

  function decide(group: Group): Acceptance {
    const statuses = [...entries.values()].filter((entry) => entry.group === group).map(({ status }) => status)
    if (statuses.includes('blocked')) return 'refused'
    return statuses.every((status) => status === 'accepted') ? 'taken' : 'open'
  }

  function review(group: Group): void {
    const waiting = waiters.get(group)
    const found = decide(group)
    if (!waiting || found === 'open') return
    if (found === 'refused' && waiting.size > 0) refused.add(group)
    for (const answer of waiting) answer(found)
    const hasEntries = [...entries.values()].some((entry) => entry.group === group)
    if (found === 'taken' && hasEntries) {
      setTimeout(() => waiters.has(group) && decide(group) === 'taken' && onReady(group))
    }
  }

  function change(key: string, status: Entry<Group>['status']): void {
    const entry = entries.get(key)
    if (!entry || (entry.status === 'accepted' && status === 'blocked')) return
    entry.status = status
    review(entry.group)
  }

  return {
    register(group: Group, key: string): void {
      if (entries.has(key)) return
      entries.set(key, { group, status: 'waiting' })
      refused.delete(group)
    },
    accept: (key: string): void => change(key, 'accepted'),
    block: (key: string): void => change(key, 'blocked'),
    remove(key: string): void {
      const entry = entries.get(key)
      entries.delete(key)
      if (entry) review(entry.group)
    },
    /** The message is sent again under another name. */
    rename(key: string, newKey: string): void {
      const entry = entries.get(key)
      if (!entry) return
      entries.delete(key)
      entries.set(newKey, { ...entry, status: 'waiting' })
      refused.delete(entry.group)
    },
    wait(group: Group): Promise<Acceptance> {
      const waiting = waiters.get(group) ?? new Set()
      waiters.set(group, waiting)
      const found = decide(group)
      if (found !== 'open') {
        const mayGoOn = found === 'taken' || refused.has(group)
        if (!mayGoOn) refused.add(group)
        return Promise.resolve(mayGoOn ? 'taken' : 'refused')
      }
      return new Promise((resolve) => {
        const answer = (answered: Acceptance): void => {
          clearTimeout(timer)
          waiting.delete(answer)
          resolve(answered)
        }
        const timer = setTimeout(() => answer('open'), PATIENCE_MS)
        waiting.add(answer)
      })
    },
    release(group: Group): void {
      for (const answer of waiters.get(group) ?? []) answer('open')
      waiters.delete(group)
      refused.delete(group)
      for (const [key, entry] of entries) if (entry.group === group) entries.delete(key)
    },
    reviewAll(): void {
      for (const group of waiters.keys()) review(group)
    },
  }
}
