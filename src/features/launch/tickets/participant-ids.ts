const uniqueId = (prefix: string): string => `${prefix}-${Date.now()}-${Math.random().toString(36).slice(2, 10)}`

export type ParticipantIdCache = ReturnType<typeof createParticipantIdCache>

/** One key for one wish: it is sent again with each try until the wish has come true. */
export function createParticipantIdCache(createId: () => string = () => uniqueId('participant')) {
  const ids = new Map<string, string>()
  const keyOf = (...parts: [flow: string, premiereId: string, ticketId: string]): string => parts.join(':')

  return {
    get(flow: string, premiereId: string, ticketId: string): string {
      const key = keyOf(flow, premiereId, ticketId)
      const id = ids.get(key) ?? createId()
      ids.set(key, id)
      return id
    },
    clear: (flow: string, premiereId: string, ticketId: string): void =>
      void ids.delete(keyOf(flow, premiereId, ticketId)),
    clearPremiere(premiereId: string): void {
      for (const key of ids.keys()) if (key.includes(`:${premiereId}:`)) ids.delete(key)
    },
    clearAll: (): void => ids.clear(),
  }
}

/** For the signed-in person. */
export const createPremiereIdCache = (): ParticipantIdCache => createParticipantIdCache(() => uniqueId('premiere'))

/** Pages keep only the handle of an invitation; its token stays here. */
export function createParticipantCapabilities() {
  let held: { handle: string; premiereId: string; signatureToken: string } | null = null
  return {
    accept({ premiereId, signatureToken }: { premiereId: string; signatureToken: string }) {
      const handle = uniqueId('participant-capability')
      held = { handle, premiereId, signatureToken }
      return { handle, premiereId }
    },
    signature: (handle: string, premiereId: string): string | null =>
      held?.handle === handle && held.premiereId === premiereId ? held.signatureToken : null,
    /** A page that is left later than its follower opened takes nothing away from it. */
    clear(handle?: string): void {
      if (handle === undefined || held?.handle === handle) held = null
    },
  }
}
export const participantCapabilities = createParticipantCapabilities()
