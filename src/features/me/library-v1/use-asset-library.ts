/*
 * Puts the list, the detail, the voice and the form together around one room, whose view tells
 * which of them is in front. Reads and drawings started here are handed to follow, which waits for
 * them and, while something in view is being drawn, sets a timer for the next refresh. That
 * refresh goes through follow again, until the drawing is done, the view changes or the room is
 * inactive. lists has to exist before detail, which takes its dropAll at once.
 */
import { onScopeDispose } from 'vue'
import { useImagePicker } from '@/features/images/use-image-picker'
import type { AssetLibraryPort } from './asset-library-port'
import { isBeingDrawn, type AssetKind, type AssetLibraryRecord, type AssetPeriod } from './asset-records'
import { createLibraryRoom } from './library-room'
import { useAssetCreation } from './use-asset-creation'
import { useAssetDetail } from './use-asset-detail'
import { useAssetLists } from './use-asset-lists'
import { useAssetVoice } from './use-asset-voice'

/**
 * Counted from the end of a look, so a slow answer puts its own next look off instead of
 * overlapping with it.
 */
const LOOK_AGAIN_MS = 650

/** The library's first version: a list of each kind, one asset, and a form for a new one. */
export function useAssetLibrary(port: AssetLibraryPort, leave: () => void) {
  const room = createLibraryRoom(port)
  const picker = useImagePicker()
  const lists = useAssetLists(port)
  const detail = useAssetDetail(room, { dropAll: lists.dropAll, onRemoved: backToList })
  const voice = useAssetVoice(room, { asset: () => detail.asset.value, onSaved: detail.show })
  const creation = useAssetCreation(room, { picker, onStarted: showNewest, onUnknown: showUnknown })
  let lookAgain: ReturnType<typeof setTimeout> | undefined

  /** As long as something in view is being drawn, its page looks how far it is. */
  async function follow(look: Promise<void> = Promise.resolve()): Promise<void> {
    await look
    // Cleared after the wait, as another follow may have set a timer meanwhile. Nothing waits
    // between here and the new timer, so there is one at most.
    clearTimeout(lookAgain)
    // Asked only now, because the room may have been paused or the view changed during the look.
    if (!room.isActive.value || !isDrawingInView()) return
    lookAgain = setTimeout(() => void follow(refresh()), LOOK_AGAIN_MS)
  }

  function isDrawingInView(): boolean {
    const { asset } = detail
    if (room.view.value === 'detail') return asset.value !== null && isBeingDrawn(asset.value)
    return room.view.value === 'list' && lists.isDrawing()
  }

  /** Waits for a further page that is being read: it would be lost. */
  async function refresh(): Promise<void> {
    if (room.view.value === 'detail') await detail.refresh()
    else if (room.view.value === 'list' && !lists.state.value.running) await lists.reload()
  }

  // Closing the detail empties its asset, and the voice, which watches the asset's id, drops what
  // it holds.
  function backToList(): void {
    room.enter('list')
    detail.close()
    void follow(lists.reload())
  }

  function showNewest(): void {
    // Without its remembered place the list doesn't return to where it was left, past the new
    // asset at its top.
    lists.places.delete(lists.kind.value)
    backToList()
  }

  // Starts no follow: an unknown result is read again when generate() or resume() asks for it.
  function showUnknown(asset: AssetLibraryRecord): void {
    room.enter('detail')
    detail.show(asset)
  }

  function leaveList(): void {
    clearTimeout(lookAgain)
    lists.stop()
  }

  // A look that is still under way ends in follow, which finds the room inactive and sets no new
  // timer.
  onScopeDispose(() => {
    room.enter('list')
    room.setActive(false)
    clearTimeout(lookAgain)
  })
  void follow(lists.reload())

  return {
    room,
    picker,
    lists,
    detail,
    voice,
    creation,
    selectKind(kind: AssetKind): void {
      if (kind === lists.kind.value) return
      lists.select(kind)
      void follow(lists.reload())
    },
    loadMore: () => void follow(lists.loadMore()),
    retry: () => void follow(lists.retry()),
    open(asset: AssetLibraryRecord): void {
      leaveList()
      void follow(detail.open(asset))
    },
    generate: () => void follow(detail.generate()),
    create(): void {
      leaveList()
      creation.begin(lists.kind.value)
    },
    selectPeriod(period: AssetPeriod): void {
      voice.rest()
      detail.selectPeriod(period)
    },
    /** One step back. False: there is none left, and the library is left. */
    back(): boolean {
      // True although nothing moved: the step is swallowed while the room is busy, and the caller
      // must not take it for leaving.
      if (room.isBusy.value) return true
      if (room.view.value === 'list') {
        leave()
        return false
      }
      backToList()
      return true
    },
    pause(): void {
      room.setActive(false)
      clearTimeout(lookAgain)
      voice.rest()
    },
    resume(): void {
      // The room has to be active by the time follow checks it, or no further look would be timed.
      room.setActive(true)
      void follow(refresh())
    },
  }
}
