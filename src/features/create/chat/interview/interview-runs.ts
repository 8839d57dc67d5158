interface Interview {
  ownerId: string
  chatId: string
}

/** What is asked and done about the end of an interview, one thing at a time: each makes the one before it void. */
export function createInterviewRuns<Context extends Interview>(context: () => Context | null) {
  let latest = 0
  let timer: ReturnType<typeof setTimeout> | undefined

  /** Names whose interview it is; empty without a chat. */
  function key(): string {
    const current = context()
    return current ? JSON.stringify([current.ownerId, current.chatId]) : ''
  }
  function end(): void {
    latest += 1
    clearTimeout(timer)
  }

  return {
    key,
    end,
    /** Nothing without a chat. */
    begin() {
      const current = context()
      if (!current) return null
      end()
      const [own, ownKey] = [latest, key()]
      return { ...current, key: ownKey, isLive: (): boolean => own === latest && key() === ownKey }
    },
    /** Unless something else is begun meanwhile. */
    later(run: () => unknown, delayMs: number): void {
      clearTimeout(timer)
      timer = setTimeout(run, delayMs)
    },
  }
}
