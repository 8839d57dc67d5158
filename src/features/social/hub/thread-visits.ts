/** Opening a thread reads it: what is stored of the conversations is old from then on. */
export function createThreadVisitTracker(dropConversations: () => Promise<unknown>) {
  let isOld = false
  return {
    noteNavigateTarget(target: string): void {
      if (target.split('?', 1)[0] === 'chat-thread') isOld = true
    },
    async beforeHydrate(): Promise<void> {
      if (!isOld) return
      await dropConversations().catch(() => undefined)
      isOld = false
    },
  }
}
