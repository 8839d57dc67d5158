/*
 * Indexes the lists of one state by requirement id and returns a function that gathers what
 * belongs to a requirement and writes it as JSON. Ids and operations are put in a fixed order
 * first, because the texts are compared as a whole. The function keeps to the indexes it was made
 * with, so a new state needs new stamps.
 */
import type { PromoOperation } from '../../workbench/records/operation'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { PromoPreparationState } from './preparation-types'

/**
 * If an id occurs twice, the later entry wins.
 */
const byRequirement = <Entry extends { requirement_id: string }>(entries: readonly Entry[]): Map<string, Entry> =>
  new Map(entries.map((entry) => [entry.requirement_id, entry]))

function groupOperations(
  operations: readonly PromoOperation[],
): Map<string, [at: number, operation: PromoOperation][]> {
  const groups = new Map<string, [number, PromoOperation][]>()
  // The position in the workspace is kept so that `operationsOf` can merge several groups back
  // into the original order.
  operations.forEach((operation, at) => {
    const group = groups.get(operation.requirement_id) ?? []
    groups.set(operation.requirement_id, group)
    group.push([at, operation])
  })
  return groups
}

/**
 * Tells for each requirement all that its preparation depends on, as one text. What many requirements need of the state is
 * sorted only once.
 */
export function createStamps(state: PromoPreparationState, hasPendingOperation: boolean) {
  const { workspace, characters, reviews, entryRevision = 0 } = state
  const requirements = byRequirement(workspace.requirements)
  const coverage = byRequirement(workspace.coverage.items)
  const selected = byRequirement(workspace.selected_assets)
  const operations = groupOperations(workspace.operations)
  // Without a catalog revision the entry number takes its place, so a raised entry number changes
  // the stamps.
  const catalog = workspace.catalog_revision ?? ['unversioned', entryRevision]

  // Follows dependencies through all levels: if a needs b and b needs c, a gives a, b and c. The
  // set holds an id once, so a circle ends as well.
  function withDependencies(id: string): string[] {
    const ids = new Set([id])
    // What is added meanwhile is visited, too.
    for (const one of ids) requirements.get(one)?.dependencies.forEach((next) => ids.add(next))
    return [...ids].sort()
  }

  const operationsOf = (ids: readonly string[]): PromoOperation[] =>
    ids
      .flatMap((id) => operations.get(id) ?? [])
      .sort(([one], [other]) => one - other)
      .map(([, operation]) => operation)

  return (requirement: PromoStageRequirement): string =>
    JSON.stringify([
      requirement,
      catalog,
      withDependencies(requirement.id).map((id) => [coverage.get(id) ?? null, selected.get(id) ?? null]),
      operationsOf(requirement.sourceIds?.length ? requirement.sourceIds : [requirement.id]),
      characters.filter((request) => request.requirement_id === requirement.id),
      reviews.find((item) => item.item_ref === requirement.itemRef),
      hasPendingOperation,
    ])
}
