import { computed, shallowRef } from 'vue'
import { useCalmValue } from '@/components/use-calm-value'
import { isObjectRecord } from '@/lib/object-record'
import { loopDisplayOf } from '../../chat/loop/loop-display'
import { deriveStoryCardFlow, type StoryCardFlow } from '../../chat/materials/story-card-flow'
import { isNativeDirectionProject } from '../../project/asset-reading'
import { BEFORE_GOING_ON } from '../story/input-guard'
import { tellRefusal, type StepResult } from '../story/step-result'
import type { StoryRoom } from '../story/story-room'
import type { ListedStories } from './listed-stories'

export type AssessmentPanelAction =
  | 'continue_interview'
  | 'confirm_key_facts'
  | 'optional_supplement'
  | 'retry_assessment'

/** Whether enough was told for a story, with what can be said next. */
export interface AssessmentView {
  readonly line: string
  readonly actions: readonly { kind: AssessmentPanelAction; label: string }[]
}

export interface AssessmentParts {
  story(): Pick<StoryRoom, 'focusedStoryId' | 'project' | 'isNativeStory' | 'loop' | 'guard'>
  stories: Pick<ListedStories, 'meta'>
  hasContract(): boolean
  /** Lets its teller speak. */
  beginTalk(): void
  /** Says something in the name of its teller. */
  say(text: string): Promise<StepResult>
}

const LABELS: Readonly<Record<AssessmentPanelAction, string>> = {
  continue_interview: '继续讲述',
  confirm_key_facts: '继续确认',
  optional_supplement: '继续补充',
  retry_assessment: '重试',
}
const KINDS = Object.keys(LABELS) as AssessmentPanelAction[]

const REQUESTS = {
  retry_assessment: '请重新评估现有素材，看看能否写成故事。',
  confirm_key_facts: '请继续确认刚才提到的关键事实，一次问一个问题。',
  optional_supplement: '我愿意补充细节，请一次问一个问题。',
}

export function createStoryAssessment({ story, stories, hasContract, beginTalk, say }: AssessmentParts) {
  const assessment = shallowRef<unknown>(null)
  /** Also where a card was issued: its candidate tells whether it is the card of this very assessment. */
  const flow = computed(() =>
    assessment.value
      ? deriveStoryCardFlow({
          requestPhase: hasFailed(assessment.value) ? 'request_failed' : 'idle',
          assessment: assessment.value,
          existingStoryCardId: null,
        })
      : null,
  )

  function isLedByTalk(): boolean {
    const { focusedStoryId, project, isNativeStory } = story()
    const { value: storyId } = focusedStoryId
    if (!storyId) return false
    return isNativeStory(storyId) || (project.value?.storyId === storyId && isNativeDirectionProject(project.value))
  }

  const hasCard = ({ reviewedCandidate, snapshotHash }: StoryCardFlow): boolean =>
    reviewedCandidate !== null &&
    stories.meta.value.storyCards.some(
      ({ historicalMaterialSnapshot, confirmedCandidate: confirmed }) =>
        !historicalMaterialSnapshot &&
        confirmed?.contentHash === reviewedCandidate.contentHash &&
        confirmed.snapshotHash === snapshotHash,
    )

  const view = computed((): AssessmentView | null => {
    const { value: found } = flow
    if (!found || hasContract() || isLedByTalk() || loopDisplayOf(story().loop.value) || hasCard(found)) return null
    if (story().project.value?.focus.mode === 'creation') return null
    const offered: readonly string[] = found.primaryActions
    const actions = KINDS.filter((kind) => offered.includes(kind)).map((kind) => ({ kind, label: LABELS[kind] }))
    const line = offered.includes('retry_assessment') ? '这次暂时无法完成评估，可以重试。' : ''
    return { line: found.outcome === 'system_wait' ? '素材正在整理或更新，请稍后重新评估。' : line, actions }
  })

  return {
    // Most assessments lead to a direction in the same moment.
    view: useCalmValue(view, (next, previous) => next !== null && previous === null),
    /** A direction that was assessed before it was proposed. */
    candidate: () => flow.value?.reviewedCandidate ?? null,
    hear: (next: unknown): void => void (assessment.value = next),
    forget: (): void => void (assessment.value = null),
    /** Says in the name of its teller what a button stands for. */
    act(kind: AssessmentPanelAction): void {
      if (kind === 'continue_interview') return beginTalk()
      const step = { key: `assessment:${kind}`, message: BEFORE_GOING_ON, run: () => say(REQUESTS[kind]) }
      void story().guard.request(step).then(tellRefusal)
    },
  }
}

/** A failure names no verdict, but what went wrong: in one of several places, and by more codes than are known here. */
function hasFailed(assessment: unknown): boolean {
  if (!isObjectRecord(assessment) || typeof assessment.status === 'string') return false
  return ['code', 'errorCode', 'serverCode', 'error', 'clientAction'].some((name) => Boolean(assessment[name]))
}
