import { computed, shallowRef, watch } from 'vue'
import { costHintOf, fetchModelQuote } from '../../../billing/model-quote'
import { buildContractCard } from '../../../chat/writing/contract-card'
import type { ContractContext } from '../../../chat/writing/proposal-preparer'
import { readinessIssueText } from '../../../chat/writing/readiness'
import { isReadinessAwaitingAssessment } from '../../../project/asset-reading'
import { creationContractAvailability } from '../../../project/writing-availability'
import { testScenarioState } from '../../../test-scenarios/test-scenario-state'
import { usePolling } from '../../story/use-polling'
import { UNVERIFIED } from './contract-view'
import type { WritingScope } from '../writing-scope'
import type { WritingStory } from '../writing-scope'

const CHECK_PAUSE_MS = 3000
const MOST_CHECKS = 30
const COMMAND_OPEN = '上次创作操作尚未确认，请先重试或重读状态。'

interface PlainParts {
  story: WritingStory
  isGenerated(storyId: string): boolean
  isBeingWritten(storyId: string): boolean
  /** Nobody knows yet whether the yes to it has arrived. */
  isUnheard(storyId: string): boolean
}

/** The contract of a story that is led by buttons: the page makes it out of the project alone. */
export function createPlainContract(scope: WritingScope, parts: PlainParts) {
  const { story, isGenerated, isBeingWritten, isUnheard } = parts
  const costHint = shallowRef('')
  /** Somebody was refused, and the material is being looked at again. */
  const isReassessing = shallowRef(false)
  const checks = shallowRef({ storyId: '', count: 0 })

  const own = computed(() => (story.project.value?.storyId === scope.storyId() ? story.project.value : null))
  const availability = computed(() => {
    const storyId = scope.storyId()
    const progress = { completedNovel: isGenerated(storyId), novelGenerating: isBeingWritten(storyId) }
    return creationContractAvailability(own.value, progress)
  })

  const isAssessed = (): boolean =>
    availability.value.reason !== 'not_ready' || !isReadinessAwaitingAssessment(own.value)
  const countOf = (storyId: string): number => (checks.value.storyId === storyId ? checks.value.count : 0)
  const isStalled = computed(() => !isAssessed() && countOf(scope.storyId()) >= MOST_CHECKS)
  usePolling({
    pauseMs: CHECK_PAUSE_MS,
    isNeeded: () => scope.isActive() && !isAssessed() && !isStalled.value,
    async read() {
      const storyId = scope.storyId()
      await story.refresh(storyId)
      checks.value = { storyId, count: countOf(storyId) + 1 }
    },
  })
  const waitAnew = (): void => void (checks.value = { storyId: '', count: 0 })
  // Each change of the project may have begun another assessment.
  watch(own, () => (isAssessed() || isStalled.value) && waitAnew(), { flush: 'sync' })

  return {
    costHint,
    isOffered: computed(() => availability.value.visible),
    card: computed(() => {
      if (!availability.value.visible || isReassessing.value) return null
      const card = buildContractCard(own.value, { costHint: costHint.value, reserveCostHint: true })
      // A step that was answered ends only when the story has been read again. Until then no other one is taken.
      if (!card || !(story.hasOpenCommand.value || story.isBusy.value))
        return card && isUnheard(card.storyId) ? { ...card, ...UNVERIFIED } : card
      // Most commands end before anybody could read why.
      return { ...card, ...(!story.isBusy.value && { subtitle: COMMAND_OPEN }), confirmDisabled: true }
    }),
    hint: computed(() =>
      availability.value.reason === 'not_ready'
        ? readinessIssueText(own.value, { assessmentStalled: isStalled.value })
        : null,
    ),
    async reassess(): Promise<void> {
      isReassessing.value = true
      await story.act('assess_readiness', 'outline').finally(() => (isReassessing.value = false))
    },
    /** Asks what the writing may cost. */
    async quote(): Promise<void> {
      if (testScenarioState.active) return void (costHint.value = '测试素材，无需消耗积分')
      // The page asks before it knows the chat, and the price is the same in every one.
      const visitOf = ({ pageEpoch, accountGeneration }: ContractContext) => `${pageEpoch}:${accountGeneration}`
      const visit = visitOf(scope.context())
      const quote = await fetchModelQuote('creation.novel.generate')
      if (visitOf(scope.context()) !== visit) return
      costHint.value = costHintOf(quote)
    },
    /** The next visit may wait for the assessment anew. */
    rest: waitAnew,
  }
}
