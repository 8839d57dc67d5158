import { computed, proxyRefs, type ComputedRef, type Ref } from 'vue'
import type { CreationLoop } from '../../chat/loop/creation-loop'
import { loopDirectionOf, loopDisplayOf } from '../../chat/loop/loop-display'
import type { ReviewedCandidate } from '../../chat/materials/story-card-flow'
import { storyTitleCandidates } from '../../chat/writing/story-title'
import { hasAsset, isGenerationBusy, isNativeDirectionProject, isReviewMode } from '../../project/asset-reading'
import { ASSET_STAGES, type AssetStage } from '../../project/creation-project'
import { stageAdvanceOf } from '../../project/stage-advance'
import type { AssetsDrawer } from './assets-drawer'
import type { useReviewHint } from './review-hint'
import type { StoryMaking } from './story-making'
import type {
  AssetsDrawerView,
  LoopPanelView,
  ReviewPanelView,
  StageAdvanceView,
  StoryStandingView,
  StoryView,
} from './story-view-types'
import { MAKING } from './creation-commands'
import { isTestService } from './test-story-service'

const UNKNOWN_NEXT = { state: 'confirming', action: 'none' } as const

/** What other rooms know of the story. */
export interface StoryOutlook {
  /** A direction that was assessed before it was proposed. */
  candidate?(): ReviewedCandidate | null
  storyMeta?(): unknown
  isGenerated?(storyId: string): boolean
  isBeingWritten?(storyId: string): boolean
  readinessHint?(): string | null
}

interface ViewParts extends StoryOutlook {
  drawer: AssetsDrawer
  hint: ReturnType<typeof useReviewHint>
  focusLabel: ComputedRef<string>
  /** A talk about a direction that has come to nothing, and that was left. */
  leftLoop: Ref<CreationLoop | null>
  stepsTaken: Ref<number>
  /** The contract for the whole story is on the screen. */
  hasContract?(): boolean
}

/** The panels about a story, each drawn again only for what it shows. */
export function useStoryView(making: StoryMaking, parts: ViewParts): StoryView {
  const { project, focusedStoryId, loop, loopStoryId, isNativeStory, isBusy, error, retryLabel } = making
  const { drawer, hint } = parts

  const display = computed(() => {
    const storyId = making.directedStoryId.value
    const isShownNative = project.value?.storyId === storyId && isNativeDirectionProject(project.value)
    return isShownNative || (storyId && isNativeStory(storyId)) ? null : loopDisplayOf(loop.value)
  })
  const direction = computed(() => loopDirectionOf(loop.value, parts.candidate?.()))
  const anyError = computed(() => error.value ?? making.readFailure.value)
  const isMaking = computed(() => isGenerationBusy(project.value))
  const isReviewed = computed(() => isReviewMode(project.value))
  /** The story has gone on from its direction, and tells its next step itself. */
  function isDirectionPassed(): boolean {
    const { value: story } = project
    const isMade = (stage: AssetStage): boolean => stage !== 'direction' && story !== null && hasAsset(story, stage)
    return Boolean(parts.hasContract?.()) || (story?.storyId === loopStoryId.value && ASSET_STAGES.some(isMade))
  }

  /** The story may be further than its direction, while that is still being read. */
  const isNextKnown = (): boolean =>
    display.value?.state !== 'confirmed' ||
    making.readStoryId.value === loopStoryId.value ||
    making.readFailure.value !== null
  const loopPanel = computed((): LoopPanelView | null => {
    // A question is answered in the talk, and has no panel.
    if (!display.value || display.value.state === 'awaiting-answer' || isReviewed.value) return null
    if (parts.leftLoop.value === loop.value) return null
    if (display.value.state === 'confirmed' && isDirectionPassed()) return null
    return {
      display: isNextKnown() ? display.value : { ...display.value, ...UNKNOWN_NEXT },
      direction: direction.value,
      busy: making.isLoopBusy.value || isBusy.value || isMaking.value,
      backgroundNext: project.value?.assetFlow === 'five_assets',
      isNextOpen: project.value === null,
    }
  })
  const review = computed((): ReviewPanelView | null => {
    if (!project.value || !isReviewed.value || !isTestService()) return null
    const told = { error: anyError.value, retryLabel: retryLabel.value }
    return { project: project.value, busy: isBusy.value, largeAssetHint: hint.isShown.value, ...told }
  })
  // The summaries tell it themselves.
  const standing = computed((): StoryStandingView | null => {
    const text = error.value ?? (isMaking.value ? MAKING : null)
    if (!text || review.value) return null
    return { text, isMaking: isMaking.value, retryLabel: retryLabel.value, busy: isBusy.value }
  })
  const stageAdvance = computed((): StageAdvanceView | null => {
    // One next step at a time: the direction's panel has its own, and the contract, too.
    if (loopPanel.value || parts.hasContract?.()) return null
    const advance = stageAdvanceOf(project.value)
    return advance && { ...advance, busy: isBusy.value }
  })

  const storyTitle = computed(() => {
    const storyId = drawer.view.value?.storyId ?? project.value?.storyId
    const shown = project.value?.storyId === storyId ? project.value : null
    return storyId ? storyTitleCandidates({ storyId, project: shown, storyMeta: parts.storyMeta?.() }) : ''
  })
  const isOfStory = (test?: (storyId: string) => boolean): boolean =>
    focusedStoryId.value !== null && Boolean(test?.(focusedStoryId.value))
  const assets: AssetsDrawerView = proxyRefs({
    visible: drawer.isOpen,
    assetsView: drawer.view,
    project,
    directionPreview: direction,
    storyTitle,
    focusLabel: parts.focusLabel,
    busy: isBusy,
    error: anyError,
    retryLabel,
    completedNovel: computed(() => isOfStory(parts.isGenerated)),
    novelGenerating: computed(() => isOfStory(parts.isBeingWritten)),
    readinessHint: computed(() => parts.readinessHint?.() ?? null),
  })

  return proxyRefs({ loop: loopPanel, review, standing, stageAdvance, assets, stepsTaken: parts.stepsTaken })
}
