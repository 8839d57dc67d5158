/*
 * Answers taps on the asset screen by opening a portrait, a person, a tile, a picture or the sheet
 * for creating one. Inspecting an item may first move the screen to it, which takes time, so a
 * check captured at the tap is asked again after the waits and a stale tap ends silently. The
 * direct openings don't wait: they drop earlier taps first, so that a slower inspection can't open
 * something on top of them.
 */
import { nextTick } from 'vue'
import { showToast } from '@/platform/messages'
import { sameTileMedia, type PromoAssetTile } from '../../workbench/tiles/asset-tile'
import { ASSET_TABS, type PromoStageRequirement } from '../../workbench/tiles/stage-requirement'
import type { StageNavigation } from './stage-navigation'

/** What was prepared for a prop or a scene. */
interface ObjectDisplay {
  /**
   * The order matters: when nothing is chosen and no preview is ready, the first tile is opened.
   */
  tiles: readonly PromoAssetTile[]
  /** The tile that the server has taken for it. */
  selected: PromoAssetTile | null
  /** Tiles that can be opened without waiting, with their first pictures. */
  previews: ReadonlyMap<string, { tile: PromoAssetTile; images: readonly { url: string }[] }>
  /** All is there, and nothing is under way. */
  isSettled: boolean
}

interface InspectionParts {
  /**
   * Must come from the same navigation that moves the screen, because dropping taps there is what
   * invalidates the checks captured here.
   */
  navigation: Pick<StageNavigation, 'captureTap' | 'dropTaps' | 'move'>
  isUsable(): boolean
  selected(): PromoStageRequirement | null
  choiceOf(item: PromoStageRequirement): PromoAssetTile | null
  defaultChoice(): PromoAssetTile | null
  /**
   * Null means that nothing is known of the requirement yet, which is different from a settled
   * display without tiles.
   */
  display(requirementId: string): ObjectDisplay | null
  persons: {
    /** Empty when it can't be read. */
    originalImage(item: PromoStageRequirement, isCurrent: () => boolean): Promise<string>
    /** Who was chosen on this phone, and not sent yet. */
    stagedId(entityRef: string): string | undefined
    hasSelected(entityRef: string): boolean
    inspectSelected(age: string): void
    open(personId: string): void
    /** A preview that was put aside comes back. */
    showPreview(): void
  }
  openTile(tile: PromoAssetTile): void
  openCreateSheet(): void
  previewImages(urls: readonly string[], current: string): void
}

export type StageInspection = ReturnType<typeof createStageInspection>

/** Opens what the creator taps on: a person, a candidate, or a picture in full. */
export function createStageInspection({ navigation, persons, ...parts }: InspectionParts) {
  async function showPortrait(item: PromoStageRequirement): Promise<void> {
    // Captured before the picture is requested. The added comparison by person also ends the wait
    // when another character has been selected meanwhile.
    const isTapCurrent = navigation.captureTap()
    const isCurrent = () => isTapCurrent() && parts.selected()?.entityRef === item.entityRef
    // A failed read becomes an empty address, so failure and "can't be read" share one message. A
    // tap that is no longer current gets neither picture nor message.
    const url = await persons.originalImage(item, isCurrent).catch(() => '')
    if (!isCurrent()) return
    if (url) parts.previewImages([url], url)
    else showToast({ text: '原图暂时无法读取，请重试' })
  }

  function openPerson({ entityRef, variant }: PromoStageRequirement): void {
    persons.showPreview()
    const stagedId = persons.stagedId(entityRef)
    // A choice still on this phone comes before the one already selected, as it is the newer of
    // the two.
    if (stagedId) persons.open(stagedId)
    else if (persons.hasSelected(entityRef)) persons.inspectSelected(variant)
    else showToast({ text: '请先从下方选择人物' })
  }

  function openObject(item: PromoStageRequirement): void {
    const { tiles = [], selected, previews, isSettled } = parts.display(item.id) ?? {}
    // Goes from the most definite to the least: the current choice, the tile the server took, the
    // prepared default, a tile that opens without waiting, then the first one.
    const tile =
      parts.choiceOf(item) ??
      selected ??
      parts.defaultChoice() ??
      tiles.find(({ key }) => previews?.has(key)) ??
      tiles[0]
    if (tile) parts.openTile(tile)
    else if (isSettled) parts.openCreateSheet()
  }

  return {
    async inspect(item: PromoStageRequirement): Promise<void> {
      if (!parts.isUsable()) return
      // A character whose choice has a thumbnail opens in full right away, without moving the
      // screen.
      if (item.kind === 'character' && parts.choiceOf(item)?.thumbnail) return showPortrait(item)
      const isCurrent = navigation.captureTap()
      const place = { tab: ASSET_TABS.indexOf(item.kind), itemRef: item.itemRef }
      // The tap's own check goes into the move, so both agree on when it is stale. The visit
      // "inspect" leaves the history of visited places as it is.
      if (!(await navigation.move(place, { isCurrent, visit: 'inspect' }))) return
      // Lets Vue apply the new selection before anything opens on it. The tap and the selected
      // item are checked again, since both may have changed during the wait.
      await nextTick()
      if (!isCurrent() || parts.selected()?.itemRef !== item.itemRef) return
      if (item.kind === 'character') openPerson(item)
      else openObject(item)
    },

    previewTile(tile: PromoAssetTile): void {
      if (!parts.isUsable()) return
      navigation.dropTaps()
      parts.openTile(tile)
    },

    openImage(tile: PromoAssetTile): void {
      if (!parts.isUsable()) return
      const prepared = parts.display(tile.requirementId)?.previews.get(tile.key)
      // The prepared picture counts only if its tile has the same media as the tapped one; the
      // same key alone could still lead to an outdated picture.
      const large = prepared && sameTileMedia(prepared.tile, tile) ? prepared.images[0]?.url : undefined
      const image = tile.displayImage || large || tile.thumbnail
      // Leaves before the taps are dropped, so a tile without a picture doesn't cancel an
      // inspection under way.
      if (!image) return
      navigation.dropTaps()
      parts.previewImages([image], image)
    },

    openPerson(personId: string): void {
      if (!parts.isUsable()) return
      navigation.dropTaps()
      persons.showPreview()
      persons.open(personId)
    },
  }
}
