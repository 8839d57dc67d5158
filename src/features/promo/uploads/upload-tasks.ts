/*
 * Holds the uploads of one owner in memory and links each task to its listeners and its stored
 * record. A task is made from fresh input or from a record, and every change replaces its snapshot
 * and is told to listeners while the owner is still the same. Writes for a task wait in line
 * behind each other. A change of owner empties the lists and raises a number that old tasks don't
 * carry, so runs that are still going end at their next check.
 */
import { getConsumerLoginIdentity } from '@/features/account/login-identity'
import { createListeners, type Listeners } from '@/lib/listeners'
import type { ManualPromoControlPlane } from './manual-promo-control-plane'
import type { InspectedLocalMedia, NativeMediaUploadPort } from './media-port/media-port'
import { PromoUploadFenceError } from './upload-errors'
import {
  bytesInParts,
  inPartOrder,
  percentOf,
  PROMO_UPLOAD_PART_SIZE_BYTES,
  snapshotOfRecord,
  type ConfirmedUploadPart,
  type PromoUploadPhase,
  type PromoUploadRecord,
  type PromoUploadRecordState,
  type PromoUploadSnapshot,
} from './upload-record'
import type { PromoUploadRecordStore } from './upload-record-store'

export interface PromoUploadDependencies {
  native: NativeMediaUploadPort
  controlPlane: ManualPromoControlPlane
  recordStore: PromoUploadRecordStore
  sleep(ms: number): Promise<void>
}

export interface PromoUploadInput {
  /** Letters, digits, "_" and "-", 80 at most. */
  taskId: string
  novelVersionId: string
  /**
   * For a task from a record this is "staged:" and the staged file's id.
   */
  sourceUri: string
  originalFilename: string
  /**
   * A record may lack it, and a fresh start is refused without it.
   */
  contentSource?: 'ai' | 'non_ai'
  /**
   * Used when the draft is made. Empty for a task from a record, which has its draft.
   */
  parameters: Readonly<Record<string, unknown>>
}

/**
 * Gets a copy, so changing it doesn't touch the task.
 */
export type PromoUploadListener = (snapshot: PromoUploadSnapshot) => void

export interface PromoUploadTask {
  readonly taskId: string
  readonly ownerUserId: string
  /**
   * The owner's number when the task was made. It stays behind once another owner is found, even
   * if the first one comes back.
   */
  readonly ownerEpoch: number
  readonly input: PromoUploadInput
  /**
   * Replaced as a whole at each change, never altered in place.
   */
  snapshot: PromoUploadSnapshot
  /**
   * Null until the file has been staged or inspected, so also right after a restart.
   */
  prepared: (InspectedLocalMedia & { originalFilename?: string }) | null
  assetId: string | null
  /** Of the promo video's draft. Unknown after a restart. */
  expectedRevision: number
  uploadSessionId: string | null
  /**
   * Keyed by part number, so a part that is confirmed twice counts once.
   */
  confirmedParts: Map<number, ConfirmedUploadPart>
  /**
   * The record last handed over for storing. It may not be written yet.
   */
  record: PromoUploadRecord | null
  /**
   * Set shortly before the film is bound, so it doesn't prove that the binding went through.
   */
  mediaId: string | null
  /**
   * Looked at between steps and cleared when the run ends.
   */
  pauseRequested: boolean
  /**
   * Set from the start for a record that was left in cancel_pending.
   */
  cancelRequested: boolean
  /** Grows with each wish to cancel. */
  cancelGeneration: number
  /**
   * Above zero, the staged file is not cleaned up.
   */
  previewLeases: number
  isCleaningUp: boolean
  /**
   * Taken over from those who subscribed before the task was made.
   */
  listeners: Listeners<[task: PromoUploadTask]>
  /** Ends when everything is stored that was asked for. */
  durableTail: Promise<unknown>
}

/** One go at a task. */
export interface UploadRun {
  readonly task: PromoUploadTask
  /** Throws when nobody wants the result any more. Called after every wait and before everything that lasts. */
  check(): void
}

/**
 * From finalizing on no part is sent any more, so the later phases don't count as active.
 */
const ACTIVE: readonly PromoUploadPhase[] = ['staging', 'hashing', 'ready_to_upload', 'uploading']
export const isUploadActive = ({ snapshot }: PromoUploadTask): boolean => ACTIVE.includes(snapshot.phase)

const CANCELLED: readonly PromoUploadPhase[] = ['cancel_pending', 'cancelled']
/**
 * The wish alone is enough, so a run ends even before the phase has changed.
 */
export const isBeingCancelled = ({ snapshot, cancelRequested }: PromoUploadTask): boolean =>
  cancelRequested || CANCELLED.includes(snapshot.phase)

/** Ends a run that is to wait. What has reached the server until then stays there. */
export function stopWhenPaused({ pauseRequested }: PromoUploadTask): void {
  // Thrown as a plain error. The run's wrapper turns it into the paused phase because the same
  // flag is still set.
  if (pauseRequested) throw new Error('promo_upload_paused')
}

/** The phone may call its file anything; no separator gets into this name. */
const cleanFileName = (name: string): string =>
  name
    .trim()
    .replace(/[\\/:]/g, '_')
    .replace(/^\.{0,2}$/, '_')

/**
 * The cleaned name also fits the rule for records: " 10:30.mp4 " becomes "10_30.mp4", and a name
 * that is empty, "." or ".." becomes "_".
 */
export const uploadFileNameOf = ({ prepared, record, input }: PromoUploadTask): string =>
  cleanFileName(prepared?.originalFilename ?? record?.originalFilename ?? input.originalFilename)

export type UploadTasks = ReturnType<typeof createUploadTasks>

/** All uploads of the signed-in person, how each stands, and who listens. */
export function createUploadTasks({ controlPlane, recordStore }: PromoUploadDependencies) {
  const tasks = new Map<string, PromoUploadTask>()
  const runs = new Map<string, Promise<unknown>>()
  // Listeners for ids that have no task yet. Making the task moves them over.
  const earlyListeners = new Map<string, PromoUploadTask['listeners']>()
  // Nobody is known until the server has been asked once.
  const owner = { userId: null as string | null, epoch: 0 }

  async function resolveOwner(): Promise<string> {
    const userId = (await controlPlane.getCurrentOwnerId()).trim()
    if (!userId) throw new Error('promo_upload_owner_missing')
    // The first answer is no change of owner, so listeners that came before it are kept.
    if (owner.userId !== null && owner.userId !== userId) {
      owner.epoch += 1
      // A run keeps hold of its task after the lists are emptied, so the listeners have to be
      // taken off the task itself.
      for (const task of tasks.values()) {
        task.listeners.clear()
        task.previewLeases = 0
      }
      for (const known of [tasks, earlyListeners, runs]) known.clear()
    }
    owner.userId = userId
    return userId
  }

  /** Somebody else may have signed in since the server was asked. Nobody is no other. */
  function isOwned(task: PromoUploadTask): boolean {
    // The phone's own sign-in can change before the server is asked again, so both are compared.
    const signedIn = getConsumerLoginIdentity()?.userId
    const isSame = task.ownerEpoch === owner.epoch && task.ownerUserId === owner.userId
    return isSame && (signedIn === undefined || signedIn === task.ownerUserId)
  }

  function beginRun(task: PromoUploadTask): UploadRun {
    // Kept apart from the flag: if the flag were taken back, this run would still see a higher
    // count and end.
    const generation = task.cancelGeneration
    return {
      task,
      check() {
        if (!isOwned(task)) throw new PromoUploadFenceError('promo_upload_owner_changed')
        if (generation !== task.cancelGeneration || isBeingCancelled(task)) {
          throw new PromoUploadFenceError('promo_upload_cancelled')
        }
      },
    }
  }

  function create(input: PromoUploadInput, record: PromoUploadRecord | null = null): PromoUploadTask {
    const { taskId, novelVersionId } = input
    // Without a known owner the id is empty, which never equals the null in the list, so such a
    // task counts as nobody's.
    const task: PromoUploadTask = {
      taskId,
      ownerUserId: owner.userId ?? '',
      ownerEpoch: owner.epoch,
      input,
      record,
      snapshot: record
        ? snapshotOfRecord(record)
        : {
            taskId,
            novelVersionId,
            phase: 'idle',
            progressPercent: 0,
            completedBytes: 0,
            totalBytes: 0,
            assetId: null,
            mediaId: null,
            stagedFileId: null,
            localPreviewPath: null,
            errorCode: null,
          },
      prepared: null,
      assetId: record?.assetId ?? null,
      expectedRevision: 0,
      mediaId: null,
      uploadSessionId: record?.uploadSessionId ?? null,
      confirmedParts: new Map(record?.confirmedParts.map((part) => [part.partNumber, part])),
      pauseRequested: false,
      cancelRequested: record?.state === 'cancel_pending',
      cancelGeneration: 0,
      previewLeases: 0,
      isCleaningUp: false,
      durableTail: Promise.resolve(),
      listeners: earlyListeners.get(taskId) ?? createListeners(),
    }
    // From here on the task holds these listeners, and later subscribers join the same set.
    earlyListeners.delete(taskId)
    tasks.set(taskId, task)
    return task
  }

  /** An upload from before a restart. */
  function recreate(record: PromoUploadRecord): PromoUploadTask {
    // The draft, the session and the parts come from the record, the prepared file only from a
    // later inspection.
    const { taskId, novelVersionId, originalFilename, contentSource, stagedFileId } = record
    const input = { taskId, novelVersionId, originalFilename, sourceUri: `staged:${stagedFileId}`, parameters: {} }
    return create({ ...input, ...(contentSource && { contentSource }) }, record)
  }

  function publish(task: PromoUploadTask, changes: Partial<PromoUploadSnapshot>): void {
    // The snapshot changes even when the owner is gone. Only the telling is held back.
    task.snapshot = { ...task.snapshot, ...changes }
    if (isOwned(task)) task.listeners.tell(task)
  }

  // Parts 1 and 3 of 12 MiB make 5 MiB and 2 MiB, so 7_340_032 bytes. With no known size the sum
  // is 0.
  const confirmedSize = ({ prepared, record, confirmedParts }: PromoUploadTask): number =>
    bytesInParts(prepared?.sizeBytes ?? record?.sizeBytes ?? 0, [...confirmedParts.keys()])

  // Works out the byte counts anew from the task. An earlier error code is dropped unless one is
  // given.
  function setPhase(task: PromoUploadTask, phase: PromoUploadPhase, errorCode: string | null = null): void {
    const { prepared, snapshot, assetId, mediaId } = task
    const totalBytes = prepared?.sizeBytes ?? snapshot.totalBytes
    const completedBytes = confirmedSize(task)
    publish(task, {
      phase,
      errorCode,
      assetId,
      mediaId,
      totalBytes,
      completedBytes,
      progressPercent: percentOf(completedBytes, totalBytes),
      stagedFileId: prepared?.stagedFileId ?? snapshot.stagedFileId,
      localPreviewPath: phase === 'completed' ? (prepared?.stagedPath ?? null) : snapshot.localPreviewPath,
    })
  }

  /** Writes the records of a task one after the other, in the order of the calls. */
  function store<T>(task: PromoUploadTask, write: () => Promise<T>): Promise<T> {
    // The caller sees its own write fail, but the tail swallows the error, so the next write still
    // runs.
    const written = task.durableTail.then(write)
    task.durableTail = written.catch(() => undefined)
    return written
  }

  function recordOf(task: PromoUploadTask, state: PromoUploadRecordState): PromoUploadRecord {
    const { taskId, ownerUserId, prepared, assetId, uploadSessionId, input } = task
    // Both are required in a record, so nothing can be stored before the file is staged and the
    // draft exists.
    if (!prepared || !assetId) throw new Error('promo_upload_record_context_missing')
    const { stagedFileId, sizeBytes, mimeType, sha256 } = prepared
    return {
      schemaVersion: 1,
      taskId,
      ownerUserId,
      assetId,
      novelVersionId: input.novelVersionId,
      stagedFileId,
      originalFilename: uploadFileNameOf(task),
      ...(input.contentSource && { contentSource: input.contentSource }),
      sizeBytes,
      mimeType,
      sha256,
      partSizeBytes: PROMO_UPLOAD_PART_SIZE_BYTES,
      uploadSessionId,
      confirmedParts: inPartOrder([...task.confirmedParts.values()]),
      state,
      updatedAt: new Date().toISOString(),
    }
  }

  function save(task: PromoUploadTask, record: PromoUploadRecord, check?: () => void): Promise<void> {
    // Set before the write and kept if that fails, so the task in memory can be ahead of the
    // store.
    task.record = record
    // The check runs when the write's turn comes, so a cancel that arrived while it waited still
    // keeps it from being stored.
    return store(task, async () => {
      check?.()
      await recordStore.save(record)
    })
  }

  return {
    tasks,
    runs,
    resolveOwner,
    isOwned,
    beginRun,
    create,
    recreate,
    publish,
    setPhase,
    confirmedSize,
    save,
    // A function, since the owner can change after this object was made.
    ownerId: () => owner.userId,

    /** Lets the task go on from here after a restart. */
    async persist({ task, check }: UploadRun, state: PromoUploadRecordState): Promise<void> {
      // Checked here, again when the write's turn comes, and once more afterwards, as each wait
      // may bring a cancel or another owner.
      check()
      await save(task, recordOf(task, state), check)
      check()
    },
    /** The same, also after the run has ended. */
    persistAnyway: (task: PromoUploadTask, state: PromoUploadRecordState): Promise<void> =>
      save(task, recordOf(task, state)),

    async forget(task: PromoUploadTask): Promise<void> {
      // Waits behind the writes asked for earlier, so none of them can bring the record back. If
      // removing fails, the task keeps its record.
      await store(task, () => recordStore.remove(task.taskId, task.ownerUserId))
      task.record = null
    },

    /** Hears of every change, also before there is such a task. */
    subscribe(taskId: string, listener: PromoUploadListener): () => void {
      const task = tasks.get(taskId)
      const listeners: PromoUploadTask['listeners'] = task?.listeners ?? earlyListeners.get(taskId) ?? createListeners()
      // Put on the list only while there is no task, so that several early subscribers share one
      // set.
      if (!task) earlyListeners.set(taskId, listeners)
      return listeners.add(({ snapshot }) => {
        try {
          listener({ ...snapshot })
        } catch {
          // The upload doesn't depend on who looks on.
        }
      })
    },
  }
}
