/*
 * Holds the one asset on screen and runs the port calls that read, draw and delete it. outcomeOf
 * turns each answer into a value that is either ok or carries a code, and the answer reaches the
 * refs only while isCurrent() still holds. Successful records go through show, which reconciles
 * them with the operations whose result is unknown. open shows the card it was given at once and
 * lets read replace it. The refs are handed out readonly, so callers change them through the
 * returned functions.
 */
import { shallowReadonly, shallowRef } from 'vue'
import { showToastText } from '@/platform/messages'
import { ASSET_PERIODS, createLibraryOperationKey, type AssetLibraryRecord, type AssetPeriod } from './asset-records'
import type { LibraryRoom } from './library-room'
import { outcomeOf, type PortFailure } from './port-outcome'
import { reconcileUnknownGeneration, rememberUnknownOperation, unknownOperationKeyOf } from './unknown-operations'

interface DetailOptions {
  /** All that was read so far is void. */
  dropAll(): void
  /** The asset isn't there any more. */
  onRemoved(): void
}

/** The asset that somebody looks at, and what they do with it. */
export function useAssetDetail(room: LibraryRoom, { dropAll, onRemoved }: DetailOptions) {
  const { port } = room
  const asset = shallowRef<AssetLibraryRecord | null>(null)
  const period = shallowRef<AssetPeriod>('youth')
  /** Stands in place of the asset. */
  const error = shallowRef('')
  const isDeleteOpen = shallowRef(false)
  const deleteError = shallowRef('')

  const show = (shown: AssetLibraryRecord): void => void (asset.value = reconcileUnknownGeneration(port, shown))

  // period and deleteError are left alone: open chooses the one anew, and askDelete empties the
  // other.
  function close(): void {
    asset.value = null
    error.value = ''
    isDeleteOpen.value = false
  }

  function open(card: AssetLibraryRecord): Promise<void> {
    room.enter('detail')
    error.value = ''
    asset.value = card
    // The first of ASSET_PERIODS that has a picture wins, then the first period the card names,
    // then 'youth'. A card with periods ['teen'] and no picture yet opens on 'teen'.
    const drawn = ASSET_PERIODS.find(({ id }) => card.variants[id])?.id
    period.value = drawn ?? card.periods[0] ?? 'youth'
    // A failed first read takes the card away again, whereas refresh keeps it and only shows a
    // toast.
    return read(card.assetId, ({ message }) => {
      asset.value = null
      error.value = message
    })
  }

  async function refresh(): Promise<void> {
    if (!asset.value) return
    await read(asset.value.assetId, ({ message }) => {
      // A forbidden read has emptied asset by now, so its message goes to error instead of a toast
      // over an empty page.
      if (asset.value) showToastText(message)
      else error.value = message
    })
  }

  async function read(assetId: string, explain: (failure: PortFailure) => void): Promise<void> {
    const isCurrent = room.capture()
    const outcome = await outcomeOf(port.get(assetId))
    // The id is compared too: after close() asset is null, and a late answer would bring the asset
    // back.
    if (!isCurrent() || asset.value?.assetId !== assetId) return
    if (outcome.ok) return show(outcome.data)
    if (outcome.code === 'forbidden') {
      dropAll()
      asset.value = null
    }
    explain(outcome)
  }

  async function generate(): Promise<void> {
    const drawn = asset.value
    if (!drawn || room.isBusy.value) return
    // An order with an unknown result may have been carried out, and a second one could draw
    // twice. So it is only read again.
    const isUnknown = drawn.generation?.state === 'unknown' || unknownOperationKeyOf(port, drawn.assetId)
    if (isUnknown) return refresh()
    await room.during(async (isCurrent) => {
      const operationKey = createLibraryOperationKey()
      const ofPeriod = drawn.kind === 'character' ? period.value : undefined
      const order = { expectedRevision: drawn.revision, operationKey, period: ofPeriod }
      const outcome = await outcomeOf(port.generate(drawn.assetId, order))
      // Comes before the isCurrent() check: the key has to be remembered even if nobody looks at
      // this asset any more.
      if (!outcome.ok && outcome.code === 'unknown') rememberUnknownOperation(port, drawn.assetId, operationKey)
      if (!isCurrent()) return
      if (outcome.ok) show(outcome.data)
      else if (outcome.code === 'unknown') show(drawn)
      else showToastText(outcome.message)
    })
  }

  async function remove(): Promise<void> {
    const removed = asset.value
    if (!removed) return
    await room.during(async (isCurrent) => {
      deleteError.value = ''
      const outcome = await outcomeOf(port.remove(removed.assetId, removed.revision))
      if (!isCurrent()) return
      if (outcome.ok) onRemoved()
      else deleteError.value = outcome.message
    })
  }

  return {
    asset: shallowReadonly(asset),
    period: shallowReadonly(period),
    error: shallowReadonly(error),
    isDeleteOpen: shallowReadonly(isDeleteOpen),
    deleteError: shallowReadonly(deleteError),
    show,
    open,
    close,
    refresh,
    generate,
    remove,
    selectPeriod: (next: AssetPeriod): void => void (period.value = next),
    askDelete(): void {
      deleteError.value = ''
      isDeleteOpen.value = true
    },
    cancelDelete(): void {
      // A running deletion can't be called back, and its error needs the dialog to appear in.
      if (!room.isBusy.value) isDeleteOpen.value = false
    },
  }
}
