/*
 * Follows one hand-off and turns what is heard of it into a generation state. `follow` sets the
 * target, which sets off a read at once, and polling repeats it while the page follows and the end
 * isn't reached. `hear` brings in news from elsewhere through the same `apply`. Done and failed
 * are final: reads and news are ignored from then on, until `follow` or `forget` starts over.
 */
import { computed, shallowRef, watch } from 'vue'
import { fetchNativeHandoff, type NativeHandoff } from '../../../chat/support/writing-contract-calls'
import { generationAttemptStatus, isSameHandoff } from '../../../chat/writing/generation-attempt'
import type { GenerationState } from '../../../stories/generation/generation-notice-texts'
import { usePolling } from '../../story/use-polling'
import type { WritingScope } from '../writing-scope'

const PAUSE_MS = 2500

interface HandoffTarget {
  readonly storyId: string
  readonly nativeHandoffId: string
}

export const standingOfHandoff = ({ attempt, status }: NativeHandoff): GenerationState =>
  generationAttemptStatus(attempt, status)

const isOver = (state: GenerationState): boolean => state === 'done' || state === 'failed'

/** Asks how a story gets along that was begun from an offer, until it is there or has failed. */
export function createHandoffWatch(scope: WritingScope) {
  const target = shallowRef<HandoffTarget | null>(null)
  const handoff = shallowRef<NativeHandoff | null>(null)
  const state = shallowRef<GenerationState>('running')
  let hasFailed = false

  function apply(next: NativeHandoff): void {
    handoff.value = next
    state.value = standingOfHandoff(next)
  }
  // Unknown doesn't count as over, so polling goes on and a later answer can bring the state back.
  function loseSight(): void {
    handoff.value = null
    state.value = 'unknown'
  }

  async function read(): Promise<void> {
    const asked = target.value
    if (!asked) return
    const isSameVisit = scope.capture()
    const answer = await fetchNativeHandoff(asked.nativeHandoffId)
    // The target is compared as an object, so following the same ids anew also drops an answer
    // still under way. The state is checked again because `hear` may have brought the end during
    // the wait.
    if (target.value !== asked || !isSameVisit() || isOver(state.value)) return
    hasFailed = !answer.ok
    if (answer.ok) return isSameHandoff(answer.data, asked) ? apply(answer.data) : loseSight()
    // A read that merely failed says nothing against what is known.
    if (answer.missing || answer.invalidScope || !handoff.value) loseSight()
  }

  const isNeeded = (): boolean => scope.isFollowing() && target.value !== null && !isOver(state.value)
  usePolling({ pauseMs: PAUSE_MS, isNeeded, read, hasFailed: () => hasFailed })
  // The source gives the target itself, not just true, so a change from one hand-off to another
  // sets off a read as well.
  watch(
    () => isNeeded() && target.value,
    (wanted) => void (wanted && read()),
  )

  return {
    state: computed(() => state.value),
    handoff: computed(() => handoff.value),
    // Running is assumed until the first answer, unless a hand-off that is already known says
    // otherwise.
    follow(next: HandoffTarget, known: NativeHandoff | null = null): void {
      target.value = next
      handoff.value = null
      state.value = 'running'
      if (known) apply(known)
    },
    /** News about the one that is followed. */
    hear(news: NativeHandoff): void {
      if (!isOver(state.value) && isSameHandoff(news, target.value)) apply(news)
    },
    forget(): void {
      target.value = null
      handoff.value = null
      state.value = 'running'
    },
  }
}
