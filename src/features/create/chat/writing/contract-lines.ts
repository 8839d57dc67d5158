/*
 * Turns the confirmed assets of a project into the short lines of a contract. A line builder takes
 * the confirmed revision of its stage, decodes the content with a schema of its own and picks the
 * first usable text or a fallback. Work that isn't confirmed has no influence on the lines.
 * `charactersLine` also draws on a presentation stored beside the content, if that matches the
 * revision.
 */
import * as v from 'valibot'
import { decode, listOrEmpty, trimmedOrEmpty } from '@/lib/decode'
import { filledTexts } from '../../project/asset-reading'
import type { AssetRevision, AssetStage, CreationProject } from '../../project/creation-project'

/** What a contract says of one asset. */
export interface ContractLine {
  key: AssetStage
  label: string
  value: string
  hint?: string
  people?: { id: string; name: string; line: string }[]
  overflow?: string
}

/**
 * A missing asset and a null revision both become `undefined`, which leaves the builders one empty
 * case to handle.
 */
const confirmedOf = (project: CreationProject, stage: AssetStage): AssetRevision | undefined =>
  project.assets[stage]?.confirmed ?? undefined

const directionSchema = v.object({ promise: trimmedOrEmpty, summary: trimmedOrEmpty, scope: trimmedOrEmpty })

export function directionLine(project: CreationProject): ContractLine {
  const confirmed = confirmedOf(project, 'direction')
  const { promise, summary, scope } = decode(directionSchema, confirmed?.content ?? {})
  // The first filled text wins, from the promise down to the scope. With an empty promise, a
  // script of ` A ` gives `A`, even if there is a summary.
  const value = promise || confirmed?.script.trim() || summary || scope || '方向概括待整理'
  return { key: 'direction', label: '故事方向', value }
}

const NO_SCOPE = { eras: [], regions: [] }
/**
 * A scope that doesn't fit becomes an empty one, so that the entries can still be counted.
 */
const backgroundSchema = v.object({
  scope: v.fallback(
    v.object({
      eras: listOrEmpty(v.object({ label: trimmedOrEmpty })),
      regions: listOrEmpty(v.object({ name: trimmedOrEmpty })),
    }),
    NO_SCOPE,
  ),
  entries: listOrEmpty(v.object({ entryId: trimmedOrEmpty, text: trimmedOrEmpty })),
})

export function backgroundLine(project: CreationProject): ContractLine {
  const { scope, entries } = decode(backgroundSchema, confirmedOf(project, 'background')?.content ?? {})
  // Labels can be empty after decoding, so the first filled one is taken and not simply the first.
  const era = scope.eras.find(({ label }) => label)?.label
  const region = scope.regions.find(({ name }) => name)?.name
  // An entry needs both an id and a text to count. Era `E`, no region and three entries, one of
  // them without text, give `E · 背景条目 2 条`.
  const count = entries.filter(({ entryId, text }) => entryId && text).length
  const value = [era, region, `背景条目 ${count} 条`].filter(Boolean).join(' · ')
  return { key: 'background', label: '故事背景', value }
}

const statements = listOrEmpty(v.object({ text: trimmedOrEmpty }))
const personSchema = v.object({
  id: trimmedOrEmpty,
  name: trimmedOrEmpty,
  facts: statements,
  interpretations: statements,
})
const charactersSchema = v.object({ people: listOrEmpty(personSchema) })
/**
 * A presentation that doesn't fit this schema is dropped as a whole, and the facts serve instead.
 */
const presentationSchema = v.object({
  assetScript: v.string(),
  people: listOrEmpty(v.object({ personId: trimmedOrEmpty, script: trimmedOrEmpty })),
})
type Person = v.InferOutput<typeof personSchema>

const PEOPLE_SHOWN = 3

export function charactersLine(project: CreationProject): ContractLine {
  const confirmed = confirmedOf(project, 'characters')
  const { people } = decode(charactersSchema, confirmed?.content ?? {})
  const scripts = presentationScripts(confirmed, people)
  const named = people.flatMap((person, index) => {
    // Facts come first, so an interpretation shows when no fact has a text.
    const texts = [...person.facts, ...person.interpretations].map(({ text }) => text)
    const line = scripts.get(person.id) ?? texts.find(Boolean) ?? ''
    // People without a name are left out but still take up an index: if the first has no name and
    // the second has no id, the second becomes `person-2`. Somebody with a name but no texts
    // stays, with an empty line.
    return person.name ? [{ id: person.id || `person-${index + 1}`, name: person.name, line }] : []
  })
  const shown = named.slice(0, PEOPLE_SHOWN)
  // Of five named people, three are shown and two are left for the overflow.
  const left = named.length - shown.length
  return {
    key: 'characters',
    label: '人物侧写',
    people: shown,
    value: shown.length > 0 ? `${shown.length} 位人物` : '人物侧写待整理',
    ...(left > 0 && { overflow: `等 ${left} 位人物` }),
  }
}

/** How the people were introduced aloud; only when the introduction is of this very revision. */
function presentationScripts(confirmed: AssetRevision | undefined, people: readonly Person[]): Map<string, string> {
  const presentation = v.safeParse(presentationSchema, confirmed?.characterPresentation)
  const ids = new Set(people.map(({ id }) => id).filter(Boolean))
  const isOfRevision = presentation.success && presentation.output.assetScript === confirmed?.script
  // There must be as many introductions as distinct filled ids. Three ids with two introductions
  // give an empty map, so that told and untold people aren't mixed.
  if (!isOfRevision || presentation.output.people.length !== ids.size) return new Map()
  // Equal counts don't prove equal ids, so introductions of unknown people are still dropped here,
  // as are empty scripts.
  const told = presentation.output.people.filter(({ personId, script }) => ids.has(personId) && script)
  return new Map(told.map(({ personId, script }) => [personId, script]))
}

const methodSchema = v.object({
  selectedOptionId: trimmedOrEmpty,
  options: listOrEmpty(
    v.object({ id: trimmedOrEmpty, title: trimmedOrEmpty, perspective: trimmedOrEmpty, voice: trimmedOrEmpty }),
  ),
})

export function methodLine(project: CreationProject): ContractLine {
  const { selectedOptionId, options } = decode(methodSchema, confirmedOf(project, 'method')?.content ?? {})
  // A choice that isn't among the options falls back to the first one; without options, the
  // fallback text is shown.
  const chosen = options.find(({ id }) => id === selectedOptionId) ?? options[0]
  // The perspective goes before the voice. When both are empty, the line has no `hint` key at all.
  const hint = chosen?.perspective || chosen?.voice
  return { key: 'method', label: '创作方式', value: chosen?.title || '创作方式待确认', ...(hint && { hint }) }
}

export const readTexts = (value: unknown): string[] => decode(filledTexts, value)
