/*
 * Mirrors the choices that the workbench keeps locally, together with the pictures that belong to
 * them. The workbench owns the choices: each change goes to it first, and `readAgain` then copies
 * its list and drops the pictures whose choice is gone. Pictures arrive either with the choice
 * when it is staged or later through `restorePictures`, and are kept by operation key.
 * `dropOutdated` compares the revisions noted in the choices with the coverage of the workspace,
 * so it depends on a workspace that has been read.
 */
import { shallowReactive } from 'vue'
import type { StagedPersonConfirmation } from '../../characters/person-library-types'
import { localConfirmationKey, type PromoLocalConfirmation } from '../../workbench/commands/local-confirmation'
import { PENDING_BATCH } from '../../workbench/pending-batch'
import type { PromoAssetTile } from '../../workbench/tiles/asset-tile'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { PromoWorkbenchError, toPromoWorkbenchError } from '../../workbench/workbench-error'
import type { FlowCore, FlowOf } from './flow-core'

type PersonChoice = Extract<PromoLocalConfirmation, { kind: 'person' }>
export type StagedAsset = Exclude<PromoLocalConfirmation, PersonChoice>
/** By the requirement that they show. */
type PersonImages = Readonly<Record<string, string>>

interface StagedChoices {
  choices: readonly PromoLocalConfirmation[]
  /** They were sent, and nobody knows yet what became of them. Until then none can be changed. */
  isSent: boolean
  /** By the key of the choice, as all that follows. */
  tiles: ReadonlyMap<string, PromoAssetTile>
  images: ReadonlyMap<string, PersonImages>
}

interface StagingParts {
  core: FlowCore
  flow: FlowOf<never>
  restoreTile(choice: StagedAsset, isCurrent: () => boolean): Promise<PromoAssetTile | null>
  restoreImages(choice: StagedPersonConfirmation, isCurrent: () => boolean): Promise<PersonImages>
  noteFailure(error: unknown): void
}

const isPerson = (choice: PromoLocalConfirmation): choice is PersonChoice => choice.kind === 'person'

/** The library of persons has written it, and knows more of it than the workbench does. */
const asStaged = (choice: PersonChoice): StagedPersonConfirmation => choice as unknown as StagedPersonConfirmation

/**
 * Makes a new map, because the shallow state notices only that a property is replaced, not that a
 * map inside it has changed.
 */
function withEntry<Value>(entries: ReadonlyMap<string, Value>, key: string, value: Value): ReadonlyMap<string, Value> {
  return new Map([...entries, [key, value]])
}

export type FlowStaging = ReturnType<typeof createStagedChoices>

/** What was chosen on this phone and goes to the server all at once. */
export function createStagedChoices({ core, flow, noteFailure, ...parts }: StagingParts) {
  // Shallow: replace the list and the maps as a whole, since a change made inside them would
  // update nothing on screen.
  const staged = shallowReactive<StagedChoices>({ choices: [], isSent: false, tiles: new Map(), images: new Map() })

  function readAgain(): void {
    staged.choices = flow.workbench?.localConfirmations() ?? []
    // Without a workbench both sides are undefined, so nothing counts as sent.
    staged.isSent = flow.workbench?.pendingAssetSnapshot() !== undefined
    // A choice that comes back under another operation key loses the old picture here, so a
    // picture can't end up with a choice it wasn't made for.
    const keys = new Set(staged.choices.map(({ operationKey }) => operationKey))
    staged.tiles = new Map([...staged.tiles].filter(([key]) => keys.has(key)))
    staged.images = new Map([...staged.images].filter(([key]) => keys.has(key)))
  }

  const personChoiceOf = (roleId: string): PersonChoice | undefined =>
    staged.choices.filter(isPerson).find((choice) => choice.roleId === roleId)
  // Persons are left out first, since they are looked up by role and the other choices by
  // requirement.
  const assetOf = (requirementId: string): StagedAsset | undefined =>
    staged.choices
      .filter((choice): choice is StagedAsset => !isPerson(choice))
      .find((choice) => choice.requirementId === requirementId)
  const choiceOf = ({ kind, entityRef, id }: PromoStageRequirement): PromoLocalConfirmation | undefined =>
    kind === 'character' ? personChoiceOf(entityRef) : assetOf(id)

  async function restorePicture(choice: PromoLocalConfirmation, isCurrent: () => boolean): Promise<void> {
    const { operationKey: key } = choice
    if (isPerson(choice)) {
      if (staged.images.has(key)) return
      const images = await parts.restoreImages(asStaged(choice), isCurrent)
      // If none of the images has a value, nothing is kept, and a later call asks for them again.
      if (isCurrent() && Object.values(images).some(Boolean)) staged.images = withEntry(staged.images, key, images)
    } else if (!staged.tiles.has(key)) {
      const tile = await parts.restoreTile(choice, isCurrent)
      // The visit or the choice may have changed during the wait, so a late tile is thrown away.
      if (isCurrent() && tile) staged.tiles = withEntry(staged.tiles, key, tile)
    }
  }

  return {
    staged: staged as Readonly<StagedChoices>,
    readAgain,
    personOf(roleId: string): StagedPersonConfirmation | undefined {
      const choice = personChoiceOf(roleId)
      return choice && asStaged(choice)
    },
    choiceOf,
    stage(choice: PromoLocalConfirmation, tile?: PromoAssetTile): void {
      const { workbench, workspace } = flow
      // Both checks come before the first change, so a refused choice leaves the workbench and the
      // mirror as they were.
      if (!workbench) throw new PromoWorkbenchError('资产页面已变化，请重新打开后确认')
      if (workspace?.asset_confirmation_pending) throw new PromoWorkbenchError(PENDING_BATCH.message)
      workbench.updateLocalConfirmation(choice)
      readAgain()
      // Has to follow `readAgain`, which would throw out a tile whose choice isn't in the list
      // yet.
      if (tile) staged.tiles = withEntry(staged.tiles, choice.operationKey, tile)
    },
    /** After a restart, what was chosen for the asset on screen has no picture yet. */
    async restorePictures(requirement: PromoStageRequirement | null): Promise<void> {
      const choice = requirement && choiceOf(requirement)
      if (!choice || !flow.isPresented || !flow.isActive) return
      const isSameVisit = core.capture('workbench')
      const key = localConfirmationKey(choice)
      // Being on the same visit isn't enough: the choice must still be staged under the same
      // operation key. If it was made anew meanwhile, the picture that arrives belongs to the
      // former one.
      const isCurrent = (): boolean =>
        isSameVisit() &&
        staged.choices.some((one) => localConfirmationKey(one) === key && one.operationKey === choice.operationKey)
      try {
        await restorePicture(choice, isCurrent)
      } catch (error) {
        // Other failures are passed over. The picture stays missing, and the next call tries once
        // more.
        if (isCurrent() && toPromoWorkbenchError(error).kind === 'forbidden') noteFailure(error)
      }
    },
    /** The names of those that the server wants to be looked at again. */
    namesOf: (operationKeys: ReadonlySet<string>): string[] =>
      staged.choices.filter(({ operationKey }) => operationKeys.has(operationKey)).map(({ name }) => name),
    // One choice can cover several requirements. Choices with the revisions {a: 3} and {a: 3, b:
    // 1} give the set of a and b.
    revisedRequirements: (): Set<string> =>
      new Set(staged.choices.flatMap(({ bindingRevisions }) => Object.keys(bindingRevisions))),
    /**
     * The server has taken another choice since, on another phone perhaps: that one is shown from now on. Gives the names of
     * what it has replaced.
     */
    dropOutdated(): string[] {
      const items = flow.workspace?.coverage.items ?? []
      // A requirement that the coverage doesn't list has no revision here, and so counts as
      // changed.
      const revisions = new Map(items.map((item) => [item.requirement_id, item.binding_revision]))
      // One difference is enough to drop the whole choice: noted as {a: 2, b: 5}, it is outdated
      // once the server has b at 6, though a is still the same.
      const outdated = staged.choices.filter(({ bindingRevisions }) =>
        Object.entries(bindingRevisions).some(([id, revision]) => revisions.get(id) !== revision),
      )
      if (outdated.length === 0) return []
      flow.workbench?.dropLocalConfirmations(new Set(outdated.map(({ operationKey }) => operationKey)))
      readAgain()
      // `outdated` was filled before the choices were dropped, so the names are still at hand.
      return outdated.map(({ name }) => name)
    },
    clear(): void {
      flow.workbench?.clearLocalConfirmations()
      readAgain()
    },
  }
}
