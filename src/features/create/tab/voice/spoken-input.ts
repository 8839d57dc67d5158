import { computed, shallowRef } from 'vue'

export type SpokenInput = ReturnType<typeof createSpokenInput>

/** Which input is being spoken or sent just now. The conversation names inputs by a token; only the newest one counts. */
export function createSpokenInput() {
  const token = shallowRef<number | null>(null)
  /** The input that an entry of the outbox was last sent under. */
  const tokens = new Map<string, number>()

  return {
    isBusy: computed(() => token.value !== null),
    async during<Result>(own: number, work: () => Promise<Result>): Promise<Result> {
      token.value = own
      try {
        return await work()
      } finally {
        if (token.value === own) token.value = null
      }
    },
    noteRequest: (clientRequestId: string, own: number): void => void tokens.set(clientRequestId, own),
    tokenOf: (clientRequestId: string): number | undefined => tokens.get(clientRequestId),
    forget(): void {
      token.value = null
      tokens.clear()
    },
  }
}
