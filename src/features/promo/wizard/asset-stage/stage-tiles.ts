/*
 * Turns the candidates of one prop or scene into the entries on offer, each with a name, a number
 * set apart, a label and a mark for the chosen one. The active choice is first traced to a single
 * tile key, preferably that of the drawn picture behind it. That key decides which tile is marked
 * and which copy must stay when others drop out, and a tap is compared with the same key.
 * Everything is computed from the facts passed in; nothing is kept between calls.
 */
import { kindNoun } from '../../workbench/tiles/asset-names'
import {
  mediaContentKey,
  mediaVersionKey,
  sameTileMedia,
  tileLibraryVersion,
  type PromoAssetTile,
} from '../../workbench/tiles/asset-tile'
import { GENERIC_NAME } from '../../workbench/tiles/build-tiles'
import { isSameVersion } from '../../workbench/records/fields'
import type { PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import { activeChoice, isItemConfirmed, type AssetStageFacts } from './stage-facts'

export interface StageTile {
  tile: PromoAssetTile
  name: string
  /** A number at the end stands apart, so that it is never cut off. */
  number: string
  label: string
  /**
   * Stays false while a card confirmation is set, even for the tile that is the choice.
   */
  isChosen: boolean
}

/** The drawn picture that the choice is. */
function resultOf(choice: PromoAssetTile, tiles: readonly PromoAssetTile[]): PromoAssetTile | null {
  if (choice.result) return choice
  // Two drawn tiles with the same media leave open which one was meant, so only a single match
  // counts.
  const alike = tiles.filter((tile) => tile.result && sameTileMedia(tile, choice))
  return alike.length === 1 ? (alike[0] ?? null) : null
}

/**
 * Tries the drawn picture, then the first tile with the same requirement and library version, then
 * the choice itself. That last key may belong to no tile in the list, in which case none is
 * marked.
 */
function choiceKey({ tiles, ...facts }: AssetStageFacts): string | undefined {
  const choice = activeChoice({ tiles, ...facts })
  if (!choice) return undefined
  const isSame = (tile: PromoAssetTile): boolean =>
    tile.requirementId === choice.requirementId && isSameVersion(tileLibraryVersion(tile), tileLibraryVersion(choice))
  return (resultOf(choice, tiles) ?? tiles.find(isSame) ?? choice).key
}

/**
 * The first name that isn't empty wins, from the most specific to the most general. A library name
 * counts only if it isn't a generic one, and a tile without media skips the two lookups by medium.
 */
function nameOf(
  tile: PromoAssetTile,
  { kind }: PromoStageRequirement,
  { objectImageNames: names }: AssetStageFacts,
): string {
  const [medium] = tile.media
  const library = tile.library?.display_name.trim() ?? ''
  return (
    names[tile.key] ||
    (medium && names[mediaVersionKey(medium, kind)]) ||
    (library && !GENERIC_NAME.test(library) ? library : '') ||
    (medium && names[mediaContentKey(medium, kind)]) ||
    (tile.library || tile.selection ? `${kindNoun(kind)}图片` : tile.name)
  )
}

const MODES = { photo: '照片参考', ai: 'AI生成' } as const
const ORIGINS: Readonly<Record<string, string>> = { review: '故事候选', character: '人物候选' }

/**
 * Order matters: chosen outranks confirming, and a listed origin outranks the creation mode. A
 * tile with none of these gets an empty label.
 */
function labelOf(tile: PromoAssetTile, isChosen: boolean, isConfirming: boolean): string {
  if (isChosen) return '已确认'
  if (isConfirming) return '确认中'
  const mode = tile.generation?.creation_mode ?? tile.library?.creation_mode
  return ORIGINS[tile.origin] ?? (mode ? MODES[mode] : '')
}

/** The candidates of a prop or a scene, as they are offered. What was chosen stands there once. */
export function stageTiles(facts: AssetStageFacts, item: PromoStageRequirement): StageTile[] {
  const { tiles, cardConfirmation } = facts
  const choice = activeChoice(facts)
  const chosenKey = choiceKey(facts)
  const isConfirmed = !cardConfirmation && isItemConfirmed(facts, item)
  // A tile with a selection is a copy only if the drawn picture is known; otherwise it may be the
  // one entry that shows the choice.
  const isRepeated = (tile: PromoAssetTile): boolean =>
    choice !== null && resultOf(choice, tiles) !== null && Boolean(tile.selection) && sameTileMedia(tile, choice)
  // A generation without a result has nothing to offer yet. The chosen key is tested before the
  // repetition, so the marked tile can't be dropped as a copy of itself.
  return tiles
    .filter((tile) => !tile.generation || tile.result)
    .filter((tile) => tile.key === chosenKey || !isRepeated(tile))
    .map((tile) => {
      const isChosen = tile.key === chosenKey && isConfirmed
      // A name such as 旧伞2-1 splits into 旧伞 and 2-1. Something other than a digit must precede the
      // number, so a name of digits alone doesn't match and stays whole.
      const [, name = '', number = ''] = /^(.*?\D)(\d+(?:-\d+)?)$/s.exec(nameOf(tile, item, facts)) ?? []
      const label = labelOf(tile, isChosen, tile.key === chosenKey && cardConfirmation === 'pending')
      return { tile, name: name || nameOf(tile, item, facts), number, label, isChosen }
    })
}

/** A tap on the choice shows it as it was chosen. */
export const tappedTile = (facts: AssetStageFacts, tile: PromoAssetTile): PromoAssetTile =>
  (tile.key === choiceKey(facts) && activeChoice(facts)) || tile
