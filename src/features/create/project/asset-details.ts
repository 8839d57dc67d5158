import * as v from 'valibot'
import { filledTexts, listOf, readContent, trimmedText } from './asset-reading'
import { workingRevision, type CreationProject } from './creation-project'

export interface OutlineScene {
  id: string
  title: string
  synopsis: string
  materialIds: string[]
}

export interface OutlineChapter {
  id: string
  title: string
  synopsis: string
  purpose: string
  scenes: OutlineScene[]
  materialIds: string[]
  gaps: string[]
  confirmed: boolean
  /** What is confirmed when the chapter is; empty when nobody knows. */
  reviewedHash: string
}

const SCENE_PARTS = [
  ['function', '功能'],
  ['time', '时间'],
  ['place', '地点'],
  ['pov', '视角'],
  ['goal', '目标'],
  ['pressure', '压力'],
  ['choiceOrReveal', '选择/揭示'],
  ['stateChange', '状态变化'],
] as const

const sceneSchema = v.object({
  id: trimmedText,
  function: trimmedText,
  time: trimmedText,
  place: trimmedText,
  pov: trimmedText,
  goal: trimmedText,
  pressure: trimmedText,
  choiceOrReveal: trimmedText,
  stateChange: trimmedText,
  title: trimmedText,
  synopsis: trimmedText,
  evidenceIds: filledTexts,
})
const chapterSchema = v.object({
  id: trimmedText,
  title: trimmedText,
  synopsis: trimmedText,
  purpose: trimmedText,
  materialIds: filledTexts,
  gaps: listOf(v.object({ question: trimmedText })),
  scenes: listOf(sceneSchema),
})
const outlineSchema = v.object({ chapters: listOf(chapterSchema) })

type Scene = v.InferOutput<typeof sceneSchema>

export function outlineChapterList(project: CreationProject): OutlineChapter[] {
  const { chapterHashes = {}, confirmedChapters = {} } = project.assets.outline ?? {}
  const hasOutline = workingRevision(project, 'outline') !== null
  return readContent(project, 'outline', outlineSchema).chapters.map((chapter, index) => {
    const id = chapter.id || `chapter-${index + 1}`
    const hash = v.parse(trimmedText, chapterHashes[id])
    return {
      id,
      title: chapter.title || `第 ${index + 1} 章`,
      synopsis: chapter.synopsis || '本章梗概待补。',
      purpose: chapter.purpose || '本章作用待补。',
      scenes: chapter.scenes.map((scene, place) => describeScene(project, scene, `${id}-scene-${place + 1}`, chapter)),
      materialIds: chapter.materialIds,
      gaps: chapter.gaps.flatMap(({ question }) => (question ? [`待补：${question}`] : [])),
      confirmed: hasOutline && hash !== '' && hash === v.parse(trimmedText, confirmedChapters[id]),
      reviewedHash: hash,
    }
  })
}

function describeScene(
  { readiness }: CreationProject,
  scene: Scene,
  usualId: string,
  chapter: { materialIds: string[] },
): OutlineScene {
  const id = scene.id || usualId
  const parts = SCENE_PARTS.flatMap(([name, label]) => (scene[name] ? [`${label}：${scene[name]}`] : []))
  const found = readiness.sceneMaterials[id]
  const evidence = scene.evidenceIds.length > 0 ? scene.evidenceIds : chapter.materialIds
  return {
    id,
    title: scene.function || scene.place || scene.title || `场景 ${usualId.split('-').at(-1)}`,
    synopsis: parts.join('；') || scene.synopsis || '场景梗概待补。',
    // An empty list says that there is none, and not that nobody has looked.
    materialIds: found === undefined ? evidence : v.parse(filledTexts, found),
  }
}

const METHOD_TEXTS = {
  rationale: trimmedText,
  perspective: trimmedText,
  chronology: trimmedText,
  voice: trimmedText,
  distance: trimmedText,
  openingScene: trimmedText,
  emotionArc: trimmedText,
  ending: trimmedText,
}
const optionSchema = v.object({
  ...METHOD_TEXTS,
  id: trimmedText,
  title: trimmedText,
  allowedProcessing: filledTexts,
  prohibitedProcessing: filledTexts,
})
const methodSchema = v.object({ selectedOptionId: trimmedText, options: listOf(optionSchema) })

/** A way of telling the story. */
export type MethodOption = v.InferOutput<typeof optionSchema> & { selected: boolean }

export function methodOptionList(project: CreationProject): MethodOption[] {
  const { selectedOptionId, options } = readContent(project, 'method', methodSchema)
  return options.map((option, index) => ({
    ...option,
    id: option.id || `method-${index + 1}`,
    title: option.title || `方案 ${index + 1}`,
    selected: option.id === selectedOptionId,
  }))
}

const evidenceItems = v.pipe(
  listOf(v.object({ text: trimmedText, materialIds: filledTexts })),
  v.transform((items) => items.filter(({ text, materialIds }) => text || materialIds.length > 0)),
)
const personSchema = v.object({
  id: trimmedText,
  name: trimmedText,
  role: trimmedText,
  relationships: filledTexts,
  openQuestions: filledTexts,
  facts: evidenceItems,
  interpretations: evidenceItems,
})
const peopleSchema = v.object({ people: listOf(personSchema) })

export type PersonProfile = v.InferOutput<typeof personSchema>

export const personProfileList = (project: CreationProject): PersonProfile[] =>
  readContent(project, 'characters', peopleSchema).people.map((person, index) => ({
    ...person,
    id: person.id || `person-${index + 1}`,
    name: person.name || `人物 ${index + 1}`,
  }))

const SOURCE_KINDS = ['user_memory', 'external_research', 'model_knowledge', 'unknown'] as const
const entrySchema = v.object({
  entryId: trimmedText,
  topic: trimmedText,
  text: trimmedText,
  sourceIds: filledTexts,
  eraRefs: filledTexts,
  regionRefs: filledTexts,
  verification: v.fallback(v.picklist(['verified', 'unverified']), 'unverified'),
})
const sourceSchema = v.object({
  sourceId: trimmedText,
  title: trimmedText,
  locator: trimmedText,
  excerpt: trimmedText,
  retrievedAt: trimmedText,
  kind: v.fallback(v.picklist(SOURCE_KINDS), 'unknown'),
})
const NO_SCOPE = { eras: [], regions: [] }
const backgroundSchema = v.object({
  scope: v.fallback(
    v.object({ eras: listOf(v.object({ label: trimmedText })), regions: listOf(v.object({ name: trimmedText })) }),
    NO_SCOPE,
  ),
  entries: listOf(entrySchema),
  sources: listOf(sourceSchema),
})

type Entry = Omit<v.InferOutput<typeof entrySchema>, 'entryId'> & {
  id: string
  /** Nobody has told or found it: it is what a model knows. */
  knowledgeReference?: true
}
type Source = Omit<v.InferOutput<typeof sourceSchema>, 'sourceId'> & { id: string }

/** When and where a story takes place, and how that is known. */
export interface BackgroundDetails {
  eras: string[]
  regions: string[]
  entries: Entry[]
  sources: Source[]
}

export function backgroundDetails(project: CreationProject): BackgroundDetails {
  const { scope, entries, sources } = readContent(project, 'background', backgroundSchema)
  const known = new Set(sources.filter(({ kind }) => kind === 'model_knowledge').map(({ sourceId }) => sourceId))
  return {
    eras: scope.eras.map(({ label }) => label).filter(Boolean),
    regions: scope.regions.map(({ name }) => name).filter(Boolean),
    entries: entries
      .filter(({ entryId, text }) => entryId && text)
      .map(({ entryId: id, ...entry }) => {
        const isKnowledge = entry.sourceIds.length > 0 && entry.sourceIds.every((source) => known.has(source))
        return { id, ...entry, ...(isKnowledge && { knowledgeReference: true as const }) }
      }),
    sources: sources
      .filter(({ sourceId, title }) => sourceId && title)
      .map(({ sourceId: id, ...source }) => ({ id, ...source })),
  }
}
