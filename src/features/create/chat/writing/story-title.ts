/*
 * Picks a title for a story by listing candidates from the most to the least preferred and taking
 * the first usable one. Project assets and story metadata go through schemas first.
 */
import * as v from 'valibot'
import { decode, listOrEmpty, trimmedOrEmpty } from '@/lib/decode'
import type { CreationProject } from '../../project/creation-project'

/** What stories were called before anybody had named them. */
const SAMPLE_TITLE = 'vorevar'
const TITLED_STAGES = ['outline', 'direction', 'characters', 'method'] as const

const titled = listOrEmpty(v.object({ storyId: trimmedOrEmpty, title: trimmedOrEmpty }))
const metaSchema = v.fallback(v.object({ storyCards: titled, stories: titled }), { storyCards: [], stories: [] })
const namesSchema = v.object({
  title: trimmedOrEmpty,
  storyTitle: trimmedOrEmpty,
  outlineTitle: trimmedOrEmpty,
  name: trimmedOrEmpty,
  summary: trimmedOrEmpty,
  promise: trimmedOrEmpty,
})

interface TitleSources {
  storyId: string
  requestedTitle?: string | null
  project?: CreationProject | null
  storyMeta?: unknown
}

/** The best title that is known of a story; empty when there is none. */
export function storyTitleCandidates({ storyId, requestedTitle, project, storyMeta }: TitleSources): string {
  // Within a stage the confirmed revision comes before the draft, and a stage without either adds
  // nothing.
  const contents = TITLED_STAGES.flatMap((stage) => {
    const { confirmed, draft } = project?.assets[stage] ?? {}
    return [confirmed, draft].flatMap((revision) => (revision ? [decode(namesSchema, revision.content)] : []))
  })
  const { storyCards, stories } = decode(metaSchema, storyMeta)
  // Names from all stages come before any summary or promise: a direction titled '红伞' beats an
  // outline that has just the summary '七章'. Metadata entries come last and must match the story
  // id.
  const candidates = [
    requestedTitle?.trim(),
    ...contents.flatMap(({ title, storyTitle, outlineTitle, name }) => [title, storyTitle, outlineTitle, name]),
    ...contents.flatMap(({ summary, promise }) => [summary, promise]),
    ...[...storyCards, ...stories].filter((entry) => entry.storyId === storyId).map(({ title }) => title),
  ]
  // Skips blanks and the sample title wherever they come from, a requested title included.
  return candidates.find((title) => title && title !== SAMPLE_TITLE) ?? ''
}
