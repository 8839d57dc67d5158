/*
 * Checks which buttons an assessment offers in a given situation, and what pressing one says. A
 * stubbed story and card list hold the state that decides this, and each case varies it through
 * Standing. An assessment goes in through hear, and the labels are read from the view once its
 * delay has passed. Opening switches to fake timers, which are put back after each test.
 */
import { flushPromises } from '@vue/test-utils'
import { afterEach, expect, it, vi } from 'vitest'
import { computed, effectScope, shallowRef } from 'vue'
import { BEGUN } from '../story/step-result'
import type { StoryRoom } from '../story/story-room'
import type { ListedStories } from './listed-stories'
import { createStoryAssessment } from './story-assessment'

const HASH = 'sha256:1'
const REVIEWED = {
  contentHash: HASH,
  promise: '一把伞',
  gaps: [],
  coreChange: { before: '', pressureChoice: '', after: '' },
  structure: { opening: '', development: '', turn: '', resolution: '' },
}
const ENOUGH = {
  status: 'sufficient',
  snapshotHash: 'told',
  cardEligibility: { eligible: true },
  reviewedCandidate: REVIEWED,
  optionalDeepening: [{ text: '伞是什么颜色？' }],
}

/**
 * Both hashes equal those in ENOUGH, which makes this the card of that very assessment. If either
 * differed, the card would not hide the buttons.
 */
const issued = { storyId: 'story', confirmedCandidate: { contentHash: HASH, snapshotHash: 'told' } }

interface Standing {
  phase?: string
  /** What the story's assets are made in. */
  mode?: string
  isNative?: boolean
  hasContract?: boolean
  cards?: object[]
}

const scope = effectScope()
afterEach(() => vi.useRealTimers())

function open({ phase, mode, isNative = false, hasContract = false, cards = [] }: Standing = {}) {
  vi.useFakeTimers()
  // Runs the step at once, so its text is already in said when act returns and the last test can
  // read it without waiting.
  const request = vi.fn(async ({ run }: { run(): unknown }) => run())
  const said: string[] = []
  const story = {
    focusedStoryId: shallowRef('story'),
    project: shallowRef(mode ? { focus: { mode } } : null),
    // The project stub carries no storyId, so this answer alone decides whether the story counts
    // as led by the talk.
    isNativeStory: () => isNative,
    loop: shallowRef(phase ? { phase, pendingQuestion: null, cardRef: [] } : null),
    guard: { request },
  } as unknown as StoryRoom
  const stories = {
    meta: computed(() => ({ activeStoryId: null, stories: [], storyCards: cards })),
  } as unknown as ListedStories
  const assessment = scope.run(() =>
    createStoryAssessment({
      story: () => story,
      stories,
      hasContract: () => hasContract,
      beginTalk: () => undefined,
      say: async (text) => (said.push(text), BEGUN),
    }),
  )!
  return { assessment, said, request }
}

/**
 * Gives undefined when there is no view at all, which differs from a view with an empty list of
 * actions.
 */
async function shownFor(found: object, standing?: Standing): Promise<string[] | undefined> {
  const { assessment } = open(standing)
  assessment.hear(found)
  await flushPromises()
  // A view that follows null is held back for a moment. Waiting also makes the undefined cases
  // mean something, as a view that was merely late would show up by now.
  await vi.advanceTimersByTimeAsync(500)
  return assessment.view.value?.actions.map(({ label }) => label)
}

// Labels are expected in the order of the LABELS table, not in that of the assessment. The status
// 503 still counts as a failure because only a text status is taken for a verdict; the code beside
// it then leads to the retry button.
it.each<[string, object, Standing, string[] | undefined]>([
  ['what can be added, and no card to issue', ENOUGH, {}, ['继续讲述', '继续补充']],
  ['what must be confirmed', { status: 'needs_confirmation' }, {}, ['继续讲述', '继续确认']],
  ['the way on after a failure', { code: 'snapshot_unreadable' }, {}, ['继续讲述', '重试']],
  ['it also after one that nobody has heard of', { code: 'model_overloaded', status: 503 }, {}, ['继续讲述', '重试']],
  ['nothing beside a direction', ENOUGH, { phase: 'processing' }, undefined],
  ['nothing where the talk leads', ENOUGH, { isNative: true }, undefined],
  ['nothing while its assets are made', ENOUGH, { mode: 'creation' }, undefined],
  ['nothing beside a contract', ENOUGH, { hasContract: true }, undefined],
  ['nothing once its card is there', ENOUGH, { cards: [issued] }, undefined],
  [
    'it again when only an old picture of it is there',
    ENOUGH,
    { cards: [{ ...issued, historicalMaterialSnapshot: {} }] },
    ['继续讲述', '继续补充'],
  ],
])('shows %s', async (_name, found, standing, labels) => {
  expect(await shownFor(found, standing)).toEqual(labels)
})

it('asks in the name of its teller, after what is unsent', () => {
  const { assessment, said, request } = open()
  assessment.act('retry_assessment')
  expect(said).toEqual(['请重新评估现有素材，看看能否写成故事。'])
  const message = '还有没发出去的内容，先发送或清空，再继续这次操作。'
  expect(request).toHaveBeenCalledWith(expect.objectContaining({ key: 'assessment:retry_assessment', message }))
})
