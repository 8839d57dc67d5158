import { onScopeDispose, ref, watch } from 'vue'
import { isAccessDenied } from '../workbench/workbench-error'
import type { PersonParts } from './person-parts'
import { requirementsText } from './role-selections'

/** Says what ends when, and reacts to what happens around the persons. */
export function createPersonLifecycle(parts: PersonParts) {
  const { context, currency, activity, entry, journal, uses, catalogue, selections, queue } = parts
  const { covers, loading, panels, strip, candidates, prefetch, thumbnails, roleThumbnails } = parts
  const { form, previews, openings, answers, rounds } = parts
  /** What was done with persons couldn't be read, and nothing is known of it. */
  const historyReadFailed = ref(false)

  const isWorking = (): boolean => currency.client() !== null && context.entryPresented()

  function endReadRound(): void {
    currency.anyClient()?.beginReadRound()
    currency.end('display')
    loading.ready.value = false
  }
  /** The production needs something else. */
  function invalidateDisplay(): void {
    endReadRound()
    candidates.forget()
    queue.clear()
  }
  /** Nobody looks any more. */
  function suspendDisplay(): void {
    prefetch.drop()
    candidates.forget()
    endReadRound()
    queue.suspend()
    covers.hideDrawn()
  }

  /** Persons aren't this creator's any more, or the creator isn't signed in. */
  function invalidate(failure: unknown): void {
    currency.end('controller')
    currency.end('active')
    loading.stop()
    rounds.stop()
    covers.startAnew()
    panels.reset()
    invalidateDisplay()
    openings.close()
    for (const part of [catalogue, uses, selections, covers, thumbnails]) part.reset()
    activity.stop()
    context.invalidated(failure)
  }

  function reset(): void {
    currency.end('controller')
    currency.end('preview')
    prefetch.drop()
    rounds.stop()
    invalidateDisplay()
    openings.close()
    for (const part of [catalogue, uses, selections, covers, thumbnails, strip, loading, panels]) part.reset()
    for (const part of [journal, activity, form, answers]) part.reset()
    entry.startAnew()
    historyReadFailed.value = false
    currency.setClient(null)
  }

  /** A wizard that reads its entry again begins with nothing on the screen. */
  function beginEntry(): boolean {
    const client = currency.anyClient()
    if (!client) return false
    client.check()
    entry.startAnew()
    loading.startAnew()
    panels.reset()
    covers.startAnew()
    suspendDisplay()
    queue.invalidateMetadata()
    currency.end('active')
    rounds.stop()
    catalogue.startAnew()
    uses.restored.value = false
    historyReadFailed.value = false
    return true
  }

  function connect(): void {
    reset()
    const [productionId, owner] = [context.productionId(), context.owner()]
    if (!productionId || !owner) return
    currency.setClient(context.runtime(productionId, owner))
    try {
      journal.restore()
    } catch (failure) {
      activity.report(failure)
    }
  }

  function wake(): void {
    if (!isWorking()) return
    takeUpOrder()
    void loading.refresh()
    void rounds.recover()
    rounds.schedulePoll()
    openings.openAgain()
  }

  function sleep(): void {
    suspendDisplay()
    currency.end('active')
    loading.stop()
    rounds.stop()
    activity.stop()
    // What the server tells later lets the form go on waiting.
    form.stop()
    covers.stop()
    // The sheet stays open: after a look at another page its creator goes on, perhaps in the middle of a sentence.
    if (!journal.pending.value) activity.dropAction()
  }

  function followDrawn(): void {
    covers.dropOld(uses.generations.value)
    if (isWorking()) covers.loadDrawn(() => strip.shown.value)
  }

  function takeUpOrder(): void {
    try {
      if (!isWorking() || !journal.takeUp()) return
      activity.markRecoverable(true)
      rounds.schedulePoll()
    } catch (failure) {
      activity.report(failure)
    }
  }

  parts.guard.invalidate = invalidate

  // At once, so that nothing old comes between a change and what follows from it.
  const now = { flush: 'sync' } as const
  watch(
    catalogue.items,
    () => {
      endReadRound()
      queue.invalidateMetadata()
    },
    now,
  )
  watch([uses.generations, context.active], followDrawn, now)
  watch([context.workspace, uses.uses] as const, ([workspace, known]) => selections.recompute(workspace, known), now)
  // The answer to a choice may tell who has the role before the production does.
  watch(selections.selections, roleThumbnails.loadAll, now)
  watch([uses.uses, previews.preview], openings.followFailures)
  // Pictures can be read again, and so perhaps can those of the row that were lost.
  watch(previews.imageReady, (isReady) => {
    if (isReady) void loading.askForLostFaces()
  })
  watch(context.entryPresented, (isPresented) => void (isPresented && roleThumbnails.loadAll()))
  // That something could go on was said of what was under way before.
  watch(journal.pending, () => void activity.markRecoverable(false), now)
  watch(
    [context.productionId, context.owner],
    () => {
      connect()
      wake()
    },
    { ...now, immediate: true },
  )
  watch(context.active, (isActive) => (isActive ? wake() : sleep()), now)
  watch(
    () => {
      const workspace = context.workspace()
      return workspace && requirementsText(workspace)
    },
    (_text, before) => void (before !== null && invalidateDisplay()),
    now,
  )
  watch(
    () => context.role()?.entityRef,
    () => {
      openings.close()
      takeUpOrder()
      // Faces aren't read while a prop or a scene is on the screen.
      followDrawn()
    },
    now,
  )
  watch(
    [context.formOpen, context.previewHidden],
    ([isFormOpen, isHidden], [wasFormOpen, wasHidden]) => {
      if ((isFormOpen && !wasFormOpen) || (isHidden && !wasHidden)) activity.dropAction()
    },
    now,
  )
  onScopeDispose(reset)

  return {
    historyReadFailed,
    invalidate,
    invalidateDisplay,
    reset,
    beginEntry,
    seedEntry(persons: unknown, known: unknown): boolean {
      if (!beginEntry()) return false
      entry.seed(persons, known)
      return true
    },
    async prepareBindings(): Promise<boolean> {
      if (entry.isSummaryApplied() || uses.restored.value) return true
      const client = currency.client()
      if (!client) return false
      const isCurrent = currency.capture('active')
      try {
        const summary = await entry.readSummary(client.api)
        if (!isCurrent()) return false
        client.check()
        parts.applySummary(summary)
        return true
      } catch (failure) {
        if (isCurrent() && isAccessDenied(failure)) invalidate(failure)
        return false
      }
    },
    async prepareHistory(): Promise<boolean> {
      historyReadFailed.value = false
      const isCurrent = currency.capture('active')
      const isRead = await rounds.recover()
      if (isCurrent()) historyReadFailed.value = !isRead && !uses.restored.value
      return isRead
    },
  }
}
