/*
 * Holds the state of the creation form and leads it through two writes: creating the asset, then
 * starting its drawing. Each wait is followed by a check that the same visit to the view is still
 * on, so late answers do not touch a newer form. Once the asset exists its id is kept, the draft
 * is locked, and submitting again only fetches the asset and repeats the order to draw.
 */
import { shallowReadonly, shallowRef } from 'vue'
import type { ImagePicker } from '@/features/images/use-image-picker'
import { showToastText } from '@/platform/messages'
import { createAssetDraft, validateAssetDraft, type AssetDraft } from './asset-draft'
import {
  createLibraryOperationKey,
  type AssetKind,
  type AssetLibraryRecord,
  type AssetPhotoSlot,
} from './asset-records'
import type { LibraryRoom } from './library-room'
import { outcomeOf } from './port-outcome'
import { rememberUnknownOperation } from './unknown-operations'

interface CreationOptions {
  picker: Pick<ImagePicker, 'open'>
  onStarted(): void
  /** The asset is there, but nobody knows whether it is being drawn. */
  onUnknown(asset: AssetLibraryRecord): void
}

/** A new asset, from the first word to the start of its drawing. Once it exists, only the drawing can be asked for again. */
export function useAssetCreation(room: LibraryRoom, { picker, onStarted, onUnknown }: CreationOptions) {
  const { port } = room
  const draft = shallowRef(createAssetDraft('character'))
  const createdId = shallowRef<string | null>(null)
  const error = shallowRef('')
  /** Whose photo is being read. */
  const selecting = shallowRef<AssetPhotoSlot | null>(null)
  // Renewed only when a form begins, so submitting again after a lost answer names the same
  // creation.
  let draftKey = createLibraryOperationKey()

  const isLocked = (): boolean => room.isBusy.value || createdId.value !== null

  function begin(kind: AssetKind): void {
    if (!port.preview) return showToastText('资产库服务暂未开放')
    // Ends the visit before, so a photo or a creation still under way can no longer write into the
    // new form.
    room.enter('form')
    draft.value = createAssetDraft(kind)
    draftKey = createLibraryOperationKey()
    createdId.value = null
    error.value = ''
    selecting.value = null
  }

  function change(changes: Partial<AssetDraft>): void {
    if (isLocked()) return
    draft.value = { ...draft.value, ...changes }
    error.value = ''
  }

  function choosePhoto(slot: AssetPhotoSlot): void {
    if (isLocked() || selecting.value) return
    // Taken before the picker opens, so a photo chosen after the view was left is dropped.
    const isCurrent = room.capture()
    picker.open({
      purpose: 'asset-library-photo',
      count: 1,
      success: ([path = '']) => void (isCurrent() && readPhoto(slot, path, isCurrent)),
      fail({ errMsg, userMessage }) {
        // Closing the picker is no failure and gets no message.
        if (!/cancel/i.test(errMsg)) showToastText(userMessage || '无法读取照片，请重新选择')
      },
    })
  }

  async function readPhoto(slot: AssetPhotoSlot, filePath: string, isCurrent: () => boolean): Promise<void> {
    selecting.value = slot
    const outcome = await outcomeOf(port.prepareMedia({ filePath }, 'image', createLibraryOperationKey()))
    // Leaves "selecting" alone, because by now it may belong to a photo of the next form.
    if (!isCurrent()) return
    selecting.value = null
    // Merges into the draft as it is after the wait, so words typed meanwhile are kept.
    if (outcome.ok) change({ sourcePhotos: { ...draft.value.sourcePhotos, [slot]: outcome.data } })
    else showToastText(outcome.message)
  }

  async function submit(): Promise<void> {
    if (selecting.value || validateAssetDraft(draft.value)) return
    await room.during(async (isCurrent) => {
      error.value = ''
      const known = createdId.value
      // A retry reads the asset again, because the order to draw needs its present revision.
      const made = await outcomeOf(known === null ? port.create(draft.value, draftKey) : port.get(known))
      if (!isCurrent()) return
      if (!made.ok) return explain(made.message)
      const { assetId, revision } = made.data
      createdId.value = assetId
      // Derived from the key of the form, so a retry repeats the same order and does not ask for a
      // second drawing.
      const operationKey = `${draftKey}-generate`
      const started = await outcomeOf(port.generate(assetId, { expectedRevision: revision, operationKey }))
      const isUnknown = !started.ok && started.code === 'unknown'
      // Stands before the check of the visit: the outcome must be remembered even if the user has
      // left, or the asset would later look as if no drawing had been asked for.
      if (isUnknown) rememberUnknownOperation(port, assetId, operationKey)
      if (!isCurrent()) return
      if (started.ok) onStarted()
      else if (isUnknown) onUnknown(made.data)
      else explain(started.message)
    })
  }

  function explain(message: string): void {
    // Once the asset exists, the message adds that it is saved and that only the drawing needs a
    // retry.
    error.value = createdId.value === null ? message : `${message}。资料已保存，可重试生成或返回资产库。`
  }

  return {
    draft: shallowReadonly(draft),
    /** Only its drawing is still missing. */
    createdId: shallowReadonly(createdId),
    error: shallowReadonly(error),
    selecting: shallowReadonly(selecting),
    begin,
    change,
    choosePhoto,
    submit,
  }
}
