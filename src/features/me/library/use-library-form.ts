/*
 * Holds the form for one asset and carries the library's writes: making, changing and archiving.
 * Opening reads the asset's details into the fields. A deed then runs through `during`, which lets
 * one run at a time, and sends its change through `write`. A write that succeeds closes the form
 * and has the catalogue read again; one that fails ends in a conflict in the form, a toast, a
 * message kept for later, or a pending write that blocks others until `checkPending` settles it.
 */
import { computed, onScopeDispose, shallowRef } from 'vue'
import { keptText } from '@/features/account/kept-words'
import { whileSame } from '@/lib/while-same'
import { showModal, showToast } from '@/platform/messages'
import type { PersonalLibraryClient } from './library-client'
import { libraryMessageOf, PersonalLibraryError } from './library-error'
import type { LibraryAsset } from './library-records'
import type { LibraryCatalog } from './use-library-catalog'
import { useLibraryTerms } from './use-library-terms'

/** Somebody else has changed the asset since it was read. */
const CONFLICTS: ReadonlySet<number | undefined> = new Set([409, 412, 428])

const ARCHIVE_QUESTION = {
  title: '归档资产',
  content: '归档后从可用目录移除，历史记录保留。',
  confirmText: '归档',
}
const READ_LATEST_QUESTION = {
  title: '读取最新内容',
  content: '当前未保存的名称和标签将替换为最新内容。',
  confirmText: '读取',
}

/** What is being sent or read, and has to be waited for. */
export type LibraryDeed = 'save' | 'archive' | 'read-latest' | 'check'

/** How somebody is going to call something new. */
const newName = (kind: () => string) => keptText('new-asset', kind)

/** Also when nobody knew for a while that it had arrived. */
function forgetName({ kind, display_name }: Record<string, unknown> = {}): void {
  // The body of a change to an old asset has no kind, so the name kept for a new one survives it.
  if (typeof kind !== 'string') return
  const typed = newName(() => kind)
  // Compared trimmed, as it was sent: a typed '伞 ' matches the sent '伞' and is cleared. A name
  // typed since then differs and stays.
  if (typed.value.trim() === display_name) typed.value = ''
}

/** One asset, new or not, and every write to the library. `isActive`: somebody can see it. */
export function useLibraryForm(client: PersonalLibraryClient, catalog: LibraryCatalog, isActive: () => boolean) {
  const isOpen = shallowRef(false)
  const asset = shallowRef<LibraryAsset | null>(null)
  const nameOfNew = newName(() => catalog.kind.value)
  const nameOfOld = shallowRef('')
  // What is typed for a new asset goes into the kept text of the current kind. For an old one it
  // stays in this form and is replaced by the next `fill`.
  const name = computed({
    get: () => (asset.value ? nameOfOld : nameOfNew).value,
    set: (text) => void ((asset.value ? nameOfOld : nameOfNew).value = text),
  })
  const tagIds = shallowRef<readonly string[]>([])
  const isConflicted = shallowRef(false)
  const deed = shallowRef<LibraryDeed | null>(null)
  /** The asset that is being read; '' for a new one. */
  const openingId = shallowRef<string | null>(null)
  // A write may be pending before the form is first opened. This copy is renewed at the end of
  // each deed.
  const hasPending = shallowRef(client.pending() !== null)
  const isRecoveryBlocked = client.recoveryBlocked()
  const terms = useLibraryTerms(client, isActive)
  let visit = 0
  /** A refusal that came while nobody was looking. */
  let untold = ''

  // Without an asset, or with a new one, the catalogue's right to write alone decides.
  const isReadOnly = computed(() => {
    const { archived, disabled } = asset.value?.status ?? {}
    return !catalog.canWrite.value || archived === true || disabled === true
  })
  const canWrite = computed(
    () => !isReadOnly.value && !isConflicted.value && !hasPending.value && !isRecoveryBlocked && deed.value === null,
  )
  const canSave = computed(() => canWrite.value && terms.isLoaded.value && name.value.trim() !== '')

  function fill(content: LibraryAsset | null): void {
    // With null the name of a new asset isn't touched, so what was typed earlier shows up again.
    asset.value = content
    nameOfOld.value = content?.display_name ?? ''
    tagIds.value = content?.tag_ids ?? []
    isConflicted.value = false
  }

  async function during(own: LibraryDeed, work: () => Promise<void>): Promise<void> {
    // A second deed isn't queued but dropped. For the same reason work that is already inside
    // `during` calls `write` directly.
    if (deed.value) return
    deed.value = own
    try {
      await work()
    } finally {
      deed.value = null
      hasPending.value = client.pending() !== null
    }
  }

  const tell = (error: unknown): void => void (isActive() && showToast({ text: libraryMessageOf(error) }))

  function tellWriteFailure(error: unknown): void {
    const isConflict = error instanceof PersonalLibraryError && CONFLICTS.has(error.status)
    // The form can show a conflict while it is open on an old asset. It then blocks writing until
    // `readLatest` fills it anew. Once the form is closed, the same refusal is told in words.
    if (isConflict && isOpen.value && asset.value) isConflicted.value = true
    // The open write speaks for itself.
    else if (client.pending()) return
    else if (isActive()) tell(error)
    else untold = libraryMessageOf(error)
  }

  // Resolves also when sending failed, since the failure is dealt with here. Callers can't tell
  // the outcome from the promise.
  async function write(send: () => Promise<unknown>, body?: Record<string, unknown>): Promise<void> {
    try {
      await send()
    } catch (error) {
      return tellWriteFailure(error)
    }
    forgetName(body)
    // Has to be worked out before the form is closed below, or it would be false for everything.
    const isNew = isOpen.value && !asset.value
    terms.stop()
    isOpen.value = false
    catalog.reloadAfterWrite(isNew)
  }

  /** What is being read for the form isn't wanted any more. */
  function stopOpening(): void {
    // The request isn't aborted. Its `open` call finds another visit number when the answer comes,
    // and leaves the form and `openingId` alone.
    visit += 1
    openingId.value = null
  }

  // Somebody may have left while the question was open, so a yes counts only if the library is
  // still active.
  const agrees = async (question: typeof ARCHIVE_QUESTION): Promise<boolean> =>
    (await showModal(question)) === 'confirmed' && isActive()

  onScopeDispose(stopOpening)
  return {
    isOpen,
    asset,
    name,
    tagIds,
    isConflicted,
    deed,
    openingId,
    hasPending,
    isRecoveryBlocked,
    terms,
    isReadOnly,
    canWrite,
    canSave,

    /** Null: a new one. */
    async open(chosen: LibraryAsset | null): Promise<void> {
      // Compared with null because '' also means that something is being opened.
      if (deed.value || openingId.value !== null || hasPending.value) return
      // An old asset can still be opened to be looked at without the right to write.
      if (!chosen && (!catalog.canWrite.value || isRecoveryBlocked)) return
      openingId.value = chosen?.id ?? ''
      const isSameVisit = whileSame(isActive, () => visit)
      try {
        const content = chosen && (await client.detail(chosen.id))
        if (!isSameVisit()) return
        fill(content)
        isOpen.value = true
        terms.ensure()
      } catch (error) {
        if (isSameVisit()) tell(error)
      } finally {
        // After `stopOpening` another `open` may have set its own id, which this call mustn't
        // clear.
        if (isSameVisit()) openingId.value = null
      }
    },
    stopOpening,
    toggleTag(id: string): void {
      const chosen = tagIds.value
      // A new array each time, as a shallowRef doesn't notice changes inside the old one.
      tagIds.value = chosen.includes(id) ? chosen.filter((one) => one !== id) : [...chosen, id]
    },

    async save(): Promise<void> {
      if (!canSave.value) return
      const changes = { display_name: name.value.trim(), tag_ids: tagIds.value }
      const { id, revision } = asset.value ?? {}
      const made = { ...changes, kind: catalog.kind.value }
      const send = id
        ? () => client.mutate(`/assets/${id}`, 'PATCH', changes, revision)
        : () => client.mutate('/assets', 'POST', made)
      await during('save', () => write(send, id ? changes : made))
    },
    async archive(): Promise<void> {
      const { id, revision } = asset.value ?? {}
      if (!id || !canWrite.value) return
      // The deed begins before the question is answered, so that nothing else can be sent or read
      // meanwhile.
      await during('archive', async () => {
        if (!(await agrees(ARCHIVE_QUESTION))) return
        await write(() => client.mutate(`/assets/${id}/retire`, 'POST', { reason: '用户归档' }, revision))
      })
    },
    readLatest: () =>
      during('read-latest', async () => {
        const id = asset.value?.id
        if (!id || !(await agrees(READ_LATEST_QUESTION))) return
        try {
          const latest = await client.detail(id)
          // Filling also lifts the conflict and brings the new revision, with which the next save
          // is sent.
          if (isActive()) fill(latest)
        } catch (error) {
          tell(error)
        }
      }),
    /** Finds out what became of the last write. */
    checkPending: () => during('check', () => write(client.recover, client.pending()?.body)),

    close(): void {
      terms.stop()
      isOpen.value = false
      catalog.complete()
    },
    pause(): void {
      // `isOpen` and the fields stay as they are, so `resume` finds the form with what was typed.
      stopOpening()
      terms.stop()
    },
    resume(): void {
      // Told once, then forgotten. The library has to be active again before this runs, or
      // `terms.ensure` would do nothing.
      if (untold) showToast({ text: untold })
      untold = ''
      if (isOpen.value) terms.ensure()
    },
  }
}
