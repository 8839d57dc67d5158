/*
 * Turns the loosely typed content of the outline, method, characters and background assets into
 * lists that are ready to show. Each reader hands its own valibot schema to readContent, which
 * decodes the working revision, the draft before the confirmed one. What is still empty is then
 * filled in by position, or left out in the case of the background. The outline reader also looks
 * beyond the content, at the chapter hashes of the asset and the scene materials of the readiness.
 * Nothing is written back to the project.
 */
import * as v from 'valibot'
import { listOrEmpty, trimmedOrEmpty } from '@/lib/decode'
import { filledTexts, readContent } from './asset-reading'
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

/**
 * The order here is the order in a scene's synopsis. Each name has to be a key of sceneSchema, and
 * "as const" keeps the names literal so that scene[name] type-checks.
 */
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
  id: trimmedOrEmpty,
  function: trimmedOrEmpty,
  time: trimmedOrEmpty,
  place: trimmedOrEmpty,
  pov: trimmedOrEmpty,
  goal: trimmedOrEmpty,
  pressure: trimmedOrEmpty,
  choiceOrReveal: trimmedOrEmpty,
  stateChange: trimmedOrEmpty,
  title: trimmedOrEmpty,
  synopsis: trimmedOrEmpty,
  evidenceIds: filledTexts,
})
const chapterSchema = v.object({
  id: trimmedOrEmpty,
  title: trimmedOrEmpty,
  synopsis: trimmedOrEmpty,
  purpose: trimmedOrEmpty,
  materialIds: filledTexts,
  gaps: listOrEmpty(v.object({ question: trimmedOrEmpty })),
  scenes: listOrEmpty(sceneSchema),
})
const outlineSchema = v.object({ chapters: listOrEmpty(chapterSchema) })

type Scene = v.InferOutput<typeof sceneSchema>

export function outlineChapterList(project: CreationProject): OutlineChapter[] {
  const { chapterHashes = {}, confirmedChapters = {} } = project.assets.outline ?? {}
  const hasOutline = workingRevision(project, 'outline') !== null
  return readContent(project, 'outline', outlineSchema).chapters.map((chapter, index) => {
    // The same fallback as in outlineChapters, so both give a chapter without an id the same one:
    // the second becomes "chapter-2". It follows the position, so it changes when an earlier
    // chapter is added or removed. The hashes below are looked up by it.
    const id = chapter.id || `chapter-${index + 1}`
    // The records hold unknown values, so each is parsed; a missing one becomes "". That is why
    // confirmed also asks for a hash that isn't empty: two missing hashes would otherwise be equal
    // and confirm the chapter.
    const hash = v.parse(trimmedOrEmpty, chapterHashes[id])
    return {
      id,
      title: chapter.title || `第 ${index + 1} 章`,
      synopsis: chapter.synopsis || '本章梗概待补。',
      purpose: chapter.purpose || '本章作用待补。',
      scenes: chapter.scenes.map((scene, place) => describeScene(project, scene, `${id}-scene-${place + 1}`, chapter)),
      materialIds: chapter.materialIds,
      gaps: chapter.gaps.flatMap(({ question }) => (question ? [`待补：${question}`] : [])),
      confirmed: hasOutline && hash !== '' && hash === v.parse(trimmedOrEmpty, confirmedChapters[id]),
      reviewedHash: hash,
    }
  })
}

/**
 * usualId is made from the position and also numbers the title, so a second scene with the id "x"
 * and nothing else is called "场景 2".
 */
function describeScene(
  { readiness }: CreationProject,
  scene: Scene,
  usualId: string,
  chapter: { materialIds: string[] },
): OutlineScene {
  const id = scene.id || usualId
  // Parts without text are left out: with only a time and a goal the synopsis reads "时间：冬夜；目标：回家".
  // The scene's own synopsis is used only when no part is filled.
  const parts = SCENE_PARTS.flatMap(([name, label]) => (scene[name] ? [`${label}：${scene[name]}`] : []))
  const found = readiness.sceneMaterials[id]
  // Counts only while the readiness has no entry for this scene. The scene's own evidence goes
  // first, and the chapter's materials stand in when it has none.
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
  rationale: trimmedOrEmpty,
  perspective: trimmedOrEmpty,
  chronology: trimmedOrEmpty,
  voice: trimmedOrEmpty,
  distance: trimmedOrEmpty,
  openingScene: trimmedOrEmpty,
  emotionArc: trimmedOrEmpty,
  ending: trimmedOrEmpty,
}
const optionSchema = v.object({
  ...METHOD_TEXTS,
  id: trimmedOrEmpty,
  title: trimmedOrEmpty,
  allowedProcessing: filledTexts,
  prohibitedProcessing: filledTexts,
})
const methodSchema = v.object({ selectedOptionId: trimmedOrEmpty, options: listOrEmpty(optionSchema) })

/** A way of telling the story. */
export type MethodOption = v.InferOutput<typeof optionSchema> & { selected: boolean }

/**
 * The choice is compared with the id as stored, before "method-1" and the like are filled in. With
 * no selectedOptionId both sides are "", so an option without an id counts as selected.
 */
export function methodOptionList(project: CreationProject): MethodOption[] {
  const { selectedOptionId, options } = readContent(project, 'method', methodSchema)
  return options.map((option, index) => ({
    ...option,
    id: option.id || `method-${index + 1}`,
    title: option.title || `方案 ${index + 1}`,
    selected: option.id === selectedOptionId,
  }))
}

/**
 * An item stays if it has a text or at least one material; only one with neither is dropped.
 */
const evidenceItems = v.pipe(
  listOrEmpty(v.object({ text: trimmedOrEmpty, materialIds: filledTexts })),
  v.transform((items) => items.filter(({ text, materialIds }) => text || materialIds.length > 0)),
)
const personSchema = v.object({
  id: trimmedOrEmpty,
  name: trimmedOrEmpty,
  role: trimmedOrEmpty,
  relationships: filledTexts,
  openQuestions: filledTexts,
  facts: evidenceItems,
  interpretations: evidenceItems,
})
const peopleSchema = v.object({ people: listOrEmpty(personSchema) })

export type PersonProfile = v.InferOutput<typeof personSchema>

/**
 * The spread comes first so that the filled-in id and name replace the empty ones.
 */
export const personProfileList = (project: CreationProject): PersonProfile[] =>
  readContent(project, 'characters', peopleSchema).people.map((person, index) => ({
    ...person,
    id: person.id || `person-${index + 1}`,
    name: person.name || `人物 ${index + 1}`,
  }))

/**
 * Another kind is read as "unknown", which keeps it from counting as model knowledge.
 */
const SOURCE_KINDS = ['user_memory', 'external_research', 'model_knowledge', 'unknown'] as const
const entrySchema = v.object({
  entryId: trimmedOrEmpty,
  topic: trimmedOrEmpty,
  text: trimmedOrEmpty,
  sourceIds: filledTexts,
  eraRefs: filledTexts,
  regionRefs: filledTexts,
  verification: v.fallback(v.picklist(['verified', 'unverified']), 'unverified'),
})
const sourceSchema = v.object({
  sourceId: trimmedOrEmpty,
  title: trimmedOrEmpty,
  locator: trimmedOrEmpty,
  excerpt: trimmedOrEmpty,
  retrievedAt: trimmedOrEmpty,
  kind: v.fallback(v.picklist(SOURCE_KINDS), 'unknown'),
})
/**
 * Stands in when scope isn't an object, for instance 5, so that the entries and sources can still
 * be read.
 */
const NO_SCOPE = { eras: [], regions: [] }
const backgroundSchema = v.object({
  scope: v.fallback(
    v.object({
      eras: listOrEmpty(v.object({ label: trimmedOrEmpty })),
      regions: listOrEmpty(v.object({ name: trimmedOrEmpty })),
    }),
    NO_SCOPE,
  ),
  entries: listOrEmpty(entrySchema),
  sources: listOrEmpty(sourceSchema),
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

/**
 * Unlike the other readers, this one invents no ids: an entry needs an id and a text, a source an
 * id and a title, or it is left out.
 */
export function backgroundDetails(project: CreationProject): BackgroundDetails {
  const { scope, entries, sources } = readContent(project, 'background', backgroundSchema)
  // Taken from the sources before they are filtered, so one without a title still marks its
  // entries.
  const known = new Set(sources.filter(({ kind }) => kind === 'model_knowledge').map(({ sourceId }) => sourceId))
  return {
    eras: scope.eras.map(({ label }) => label).filter(Boolean),
    regions: scope.regions.map(({ name }) => name).filter(Boolean),
    entries: entries
      .filter(({ entryId, text }) => entryId && text)
      .map(({ entryId: id, ...entry }) => {
        // The length is checked because every() is true for an empty list, and an entry without
        // sources would pass as model knowledge. With "k" as the only known source, ["k"] passes
        // and ["k", "u"] doesn't.
        const isKnowledge = entry.sourceIds.length > 0 && entry.sourceIds.every((source) => known.has(source))
        return { id, ...entry, ...(isKnowledge && { knowledgeReference: true as const }) }
      }),
    sources: sources
      .filter(({ sourceId, title }) => sourceId && title)
      .map(({ sourceId: id, ...source }) => ({ id, ...source })),
  }
}
