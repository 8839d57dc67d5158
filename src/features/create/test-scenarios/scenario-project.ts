/*
 * Builds a whole creation project from a batch without asking the server. Ids and hashes are
 * spelled from the batch's id, so two builds of one batch agree on them. The chapter, scene and
 * material ids recur in the outline, the focus and the readiness, and have to stay the same in all
 * three.
 */
import type { AssetStage, CreationProject, StoryAsset } from '../project/creation-project'
import type { TestScenarioBatch } from './scenario-calls'

const MATERIAL = 'scenario-material-1'
const METHOD = 'scenario-letter'

export const scenarioChatId = (batchId: string): string => `story-test-scenario-chat:${batchId}`

/** The five assets of a test batch, confirmed and ready to be written. Only the title is the batch's own. */
export function buildScenarioProject({ batchId, storyId, title, createdAt }: TestScenarioBatch): CreationProject {
  // Batch "b1" gives the chapter "b1-chapter-1" and the scene "b1-chapter-1-scene-1".
  const chapterId = `${batchId}-chapter-1`
  const sceneId = `${chapterId}-scene-1`
  const materialHash = `${batchId}-materials`
  // Without a creation time the present moment stands in, and then differs from one build to the
  // next.
  const updatedAt = createdAt || new Date().toISOString()

  // One revision object serves as draft, as confirmed version and as the whole history, so the
  // draft can't differ from what was confirmed. A change to one of them in place would show in the
  // others.
  function confirm(stage: AssetStage, content: Record<string, unknown>): StoryAsset {
    const revision = {
      id: `${batchId}-${stage}-revision`,
      hash: `${batchId}-${stage}-hash`,
      script: '',
      scriptHash: '',
      content,
      upstream: {},
      materialHash,
      createdAt: updatedAt,
    }
    const settled = { status: 'confirmed', chapterHashes: {}, confirmedChapters: {} } as const
    return { ...settled, draft: revision, confirmed: revision, history: [revision] }
  }

  const outline = confirm('outline', outlineOf(chapterId, sceneId))
  const outlineHash = outline.confirmed?.hash ?? ''
  // The chapter carries the outline's hash. The same map is used for the current and the confirmed
  // chapters, so the two agree.
  const chapterHashes = { [chapterId]: outlineHash }
  return {
    storyId,
    ownerUserId: `scenario:${batchId}`,
    sessionId: scenarioChatId(batchId),
    version: 1,
    executionPath: '',
    assetFlow: '',
    updatedAt,
    focus: { mode: 'creation', stage: 'outline', chapterId },
    assets: {
      direction: confirm('direction', { summary: title, promise: '一封迟到多年的信，让两代人重新听懂彼此。' }),
      characters: confirm('characters', CHARACTERS),
      method: confirm('method', { options: [LETTER], selectedOptionId: METHOD }),
      outline: { ...outline, chapterHashes, confirmedChapters: chapterHashes },
    },
    readiness: { ready: true, blockers: [], materialHash, outlineHash, sceneMaterials: { [sceneId]: [MATERIAL] } },
  }
}

/**
 * This and the constants below stand after the function that uses them. That works because they
 * are read when it is called, not while the module loads.
 */
const CHARACTERS = {
  summary: '外婆不善言辞，把惦念都写进了信里。',
  people: [
    {
      id: 'grandmother',
      name: '外婆',
      role: '写信的人',
      relationships: [],
      facts: [],
      interpretations: [],
      openQuestions: [],
    },
  ],
}

/**
 * Its id has to be the `selectedOptionId` given above, or the method would point to an option that
 * isn't listed.
 */
const LETTER = {
  id: METHOD,
  title: '以一封信展开',
  selected: true,
  rationale: '信里的话短，留白多，适合慢慢讲出没有说出口的事。',
}

/**
 * The chapter and its scene cite the same material that `readiness.sceneMaterials` lists for the
 * scene.
 */
const outlineOf = (chapterId: string, sceneId: string): Record<string, unknown> => ({
  summary: '搬家那天，她在抽屉深处找到一封没有寄出的信。',
  chapters: [
    {
      id: chapterId,
      title: '没有寄出的信',
      synopsis: '她读完信，决定回一趟老家。',
      purpose: '让读者看见外婆没有说出口的牵挂。',
      materialIds: [MATERIAL],
      gaps: [],
      scenes: [{ id: sceneId, function: '发现信，引出往事', place: '老屋的里间', evidenceIds: [MATERIAL] }],
    },
  ],
})
