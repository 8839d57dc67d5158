/*
 * Polls the controller for the outcome of a pending choice while the page is active, and reports
 * by events. A change of `active` or `controller` starts a round; `check` reads once and passes
 * the result to `applyAnswer` or `applyFailure`, which emit an event, set the timer for the next
 * check, or let the round end. The counters and the timer are shared by all of these. Each check
 * keeps the generation it started with, and its result is dropped once that number, the controller
 * or `active` has changed.
 */
import { computed, defineComponent, onBeforeUnmount, shallowRef, watch, type PropType } from 'vue'
import { showToast } from '@/platform/messages'
import type { PromoAssetWorkbenchApi } from '../../workbench/api/create-asset-workbench-api'
import { toPromoWorkbenchError } from '../../workbench/workbench-error'

type Workbench = Pick<
  PromoAssetWorkbenchApi,
  'pending' | 'queryConfirmation' | 'recover' | 'assertCurrent' | 'inputWarning'
>
type Answer = Awaited<ReturnType<Workbench['recover']>>

const CONFIRMING: readonly string[] = ['select', 'use', 'handoff']
/** The story was changed, which says nothing about who may see the production. */
const ABOUT_THE_STORY: readonly unknown[] = ['promo_review_source_changed', 'promo_review_source_forbidden']
const MOST_CHECKS = 3
const AGAIN_MS = 3000
const AFTER_FAILURE_MS = 5000

/**
 * A null answer or one with an issue code ends the automatic checks: `{ state: 'pending',
 * issue_code: 'checking' }` gives false, though the operation is still open.
 */
const isStillPending = (answer: Answer): boolean =>
  answer !== null && 'state' in answer && answer.state === 'pending' && !('issue_code' in answer && answer.issue_code)

/**
 * The fallback to an empty object is there because null or undefined can be thrown too, and can't
 * be destructured.
 */
function isLost(failure: unknown): boolean {
  const { serverCode } = (failure ?? {}) as { serverCode?: unknown }
  return toPromoWorkbenchError(failure).kind === 'forbidden' && !ABOUT_THE_STORY.includes(serverCode)
}

/**
 * Finds out what became of a choice whose answer was lost, and draws nothing. It looks a few times by itself; only `retry`, by
 * which somebody asks for it, may send the choice again.
 */
export const PromoPreparationRecovery = defineComponent({
  props: {
    controller: { type: Object as PropType<Workbench>, required: true },
    /** The page is shown, and works with this production. */
    active: { type: Boolean, required: true },
    /** The page goes on from an earlier recovery: nothing is checked meanwhile. */
    continuing: { type: Boolean, default: false },
    continuationError: { type: String, default: '' },
    /** Gives what the page has already asked, for the first check. */
    takeInitialRead: { type: Function as PropType<(controller: Workbench) => Promise<Answer> | undefined> },
  },
  emits: { busy: (_isBusy: boolean) => true, resolved: () => true, invalidated: () => true },
  setup(props, { emit, expose }) {
    const isRunning = shallowRef(false)
    const hasRead = shallowRef(false)
    const retryable = computed(() => hasRead.value && !isRunning.value && !props.continuing)
    // `checks` counts the reads of this round, and `failures` those that failed since the last
    // answer, manual retry or change of controller. Raising `generation` outdates a read that is
    // under way.
    let [checks, failures, generation] = [0, 0, 0]
    let timer: ReturnType<typeof setTimeout> | undefined
    let lastWarning = ''

    // The same text isn't shown twice in a row. Once the warning has been empty in between, it is
    // shown again.
    function warn(): void {
      try {
        const warning = props.controller.inputWarning()
        if (warning && warning !== lastWarning) showToast({ text: warning })
        lastWarning = warning
      } catch {
        // The field that is typed in tells of it.
      }
    }

    function setRunning(next: boolean): void {
      isRunning.value = next
      emit('busy', next)
    }

    function checkLater(delayMs: number): void {
      timer = setTimeout(() => void check(), delayMs)
    }

    // `check` has already counted this read, so 1 means the first of the round. If `assertCurrent`
    // throws after a handed-over read, that is treated like any failed check.
    async function read(controller: Workbench, isManual: boolean): Promise<Answer> {
      if (isManual) return controller.recover()
      const known = checks === 1 ? props.takeInitialRead?.(controller) : undefined
      if (!known) return controller.queryConfirmation()
      const answer = await known
      controller.assertCurrent()
      return answer
    }

    // Whether the choice is settled is decided by `controller.pending()`, not by the answer. The
    // answer merely decides whether another look is worthwhile.
    function applyAnswer(controller: Workbench, answer: Answer): void {
      failures = 0
      hasRead.value = true
      if (!controller.pending()) emit('resolved')
      else if (checks < MOST_CHECKS && isStillPending(answer)) checkLater(AGAIN_MS)
    }

    // Lost access returns before `hasRead` is set, so this failure doesn't offer a retry. For
    // others the wait grows: 5000 ms after the first, 10000 ms after the second, and none is set
    // after the third.
    function applyFailure(controller: Workbench, failure: unknown, isManual: boolean): void {
      if (isLost(failure)) return emit('invalidated')
      hasRead.value = true
      if (isManual) showToast({ text: toPromoWorkbenchError(failure).message })
      failures += 1
      // Both limits are needed: answers reset `failures`, so `checks` is what ends a round in
      // which answers and failures alternate.
      const mayGoOn = failures < MOST_CHECKS && checks < MOST_CHECKS
      if (mayGoOn && controller.pending()) checkLater(AFTER_FAILURE_MS * failures)
    }

    async function check(isManual = false): Promise<void> {
      const { controller } = props
      if (isRunning.value || !props.active || props.continuing) return
      clearTimeout(timer)
      if (isManual) [checks, failures] = [0, 0]
      const pending = controller.pending()
      // With nothing pending the check goes on: it reads once, and `applyAnswer` then emits
      // "resolved". An operation of another kind, such as "generate", is left alone.
      if (pending && !CONFIRMING.includes(pending.action)) return
      const own = (generation += 1)
      const isCurrent = (): boolean => own === generation && props.active && props.controller === controller
      checks += 1
      setRunning(true)
      try {
        const answer = await read(controller, isManual)
        if (isCurrent()) applyAnswer(controller, answer)
      } catch (failure) {
        if (isCurrent()) applyFailure(controller, failure, isManual)
      }
      // An outdated check must not touch the busy state, since a newer check may be running by
      // now.
      if (!isCurrent()) return
      setRunning(false)
      warn()
    }

    watch(
      () => [props.active, props.controller] as const,
      ([isActive, controller], before) => {
        // There is no earlier value on the immediate first run, hence the optional access.
        const previous = before?.[1]
        clearTimeout(timer)
        if (!isActive) {
          generation += 1
          return setRunning(false)
        }
        checks = 0
        // The running check belongs to the old controller. The busy state has to be cleared before
        // `check` is called below, which would otherwise return at once.
        if (previous && previous !== controller) {
          generation += 1
          failures = 0
          hasRead.value = false
          if (isRunning.value) setRunning(false)
        }
        warn()
        void check()
      },
      { immediate: true },
    )
    watch(
      () => props.continuationError,
      (text) => void (text && props.active && showToast({ text })),
    )
    // Clearing the timer stops the next check; raising the generation drops the answer of one that
    // is still being read.
    onBeforeUnmount(() => {
      generation += 1
      clearTimeout(timer)
    })

    expose({
      retryable,
      // If the operation was settled in the meantime, this reports it without asking the server.
      async retry(): Promise<void> {
        if (!retryable.value || !props.active) return
        if (props.controller.pending()) await check(true)
        else emit('resolved')
      },
    })
    return () => null
  },
})
