/*
 * Asks the server to put an interview into an export file and follows the job to its end. submit
 * stores an intent and posts it, check reads the job, and both hand what they find to apply, which
 * reports a finished file and clears the intent. While the job works, a timer calls check again.
 * Runs let one request count at a time, and isLive keeps answers for a chat that was left from
 * changing anything. The stored intent lets a later visit go on with the same request.
 */
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import * as v from 'valibot'
import { isRefusal } from '@/api/api-client-error'
import { decodeOrNull } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { ageMs } from '@/platform/clock'
import { createUuid } from '@/platform/random'
import { storage } from '@/platform/storage'
import { creationPath, postCreation, requestCreation } from '../api/creation-request'
import { decodeInterviewExportJob, type InterviewExport, type InterviewExportJob } from '../history/interview-export'
import { createInterviewRuns } from './interview-runs'
import type { HandoffContext } from './use-m2-handoff'

/**
 * One day; an older intent is forgotten and not sent again.
 */
const INTENT_LIFE_MS = 86_400_000
const POLL_MS = 2000
/**
 * The longer wait after a read that failed.
 */
const SLOW_POLL_MS = 5000

const intentSchema = v.object({
  requestId: v.pipe(v.string(), v.regex(/^m1-finish-[\w-]{1,100}$/)),
  createdAt: v.number(),
})
type Intent = v.InferOutput<typeof intentSchema>

const intentKey = (ownerAndChat: string): string => `lumo.m1Finish.intent.v1:${ownerAndChat}`

/**
 * Gives null for a note that is missing, malformed or too old, and removes the latter two.
 */
function readIntent(key: string): Intent | null {
  try {
    const stored = storage.get(key)
    if (stored === undefined) return null
    const intent = decodeOrNull(intentSchema, stored)
    if (intent && ageMs(intent.createdAt) < INTENT_LIFE_MS) return intent
    storage.remove(key)
  } catch {
    // Without a note, the intent lives as long as the page.
  }
  return null
}

const finishPath = (chatId: string): string => creationPath`/chats/${chatId}/m1-finish`

/** Null: no export has been asked for. */
function readJob(reply: unknown): InterviewExportJob | null {
  // A missing m1Finish is not the same as null: undefined fails in the decoder and throws, while
  // null is a proper answer.
  const found = isObjectRecord(reply) ? reply.m1Finish : undefined
  const job = found === null ? null : decodeInterviewExportJob(found)
  if (!job && found !== null) throw new Error('creation_m1_finish_invalid')
  return job
}

/** The older way to end an interview: the server writes all of it into a file, which a restart doesn't forget. */
export function useM1FinishIntent(
  context: () => Pick<HandoffContext, 'ownerId' | 'chatId'> | null,
  onExport: (found: InterviewExport) => void,
) {
  const task = shallowRef<InterviewExportJob | null>(null)
  const submitting = shallowRef(false)
  const checking = shallowRef(false)
  const uncertain = shallowRef(false)
  const readFailed = shallowRef(false)
  const intent = shallowRef<Intent | null>(null)
  /** Somebody has asked for it, in this visit or in an earlier one that got no answer. */
  const requested = shallowRef(false)
  // A running job counts only together with an intent, so one that is found without it isn't
  // polled.
  const working = computed(
    () => intent.value !== null && (task.value?.status === 'pending' || task.value?.status === 'running'),
  )

  const runs = createInterviewRuns(context)
  // The last job for which a check went on to submit, so that polling doesn't do so twice.
  let submittedJobId: string | null = null

  const poll = (delayMs: number): void => runs.later(() => void check(false), delayMs)

  function clearIntent(ownerAndChat: string): void {
    const key = intentKey(ownerAndChat)
    const forgotten = intent.value?.requestId
    intent.value = null
    try {
      // The note is read again and removed only if it holds the id being forgotten, so a newer one
      // put there meanwhile stays.
      if (readIntent(key)?.requestId === forgotten) storage.remove(key)
    } catch {
      // It runs out by itself.
    }
  }

  function apply(found: InterviewExportJob, ownerAndChat: string): void {
    task.value = found
    // Runs on each reading of a ready job, so a later check or refresh can report the same file
    // again.
    if (found.status === 'ready') onExport(found.m1Export)
    // These statuses end the job. Without the intent, working is false and polling stops.
    if (['ready', 'failed', 'needs_story'].includes(found.status)) clearIntent(ownerAndChat)
  }

  async function submit(): Promise<boolean> {
    if (submitting.value) return false
    const run = runs.begin()
    if (!run) return false
    // An intent from before goes out again under its old requestId, so a repeat after a lost
    // answer is the same request and not a new one.
    const order = intent.value ?? { requestId: `m1-finish-${createUuid()}`, createdAt: Date.now() }
    intent.value = order
    requested.value = true
    try {
      // Stored before the request goes out, so that a page closed in between still knows what it
      // asked for.
      storage.set(intentKey(run.key), order)
    } catch {
      // See `readIntent`.
    }
    submitting.value = true
    for (const flag of [checking, uncertain, readFailed]) flag.value = false
    let isDone = false
    try {
      const found = readJob(await postCreation(finishPath(run.chatId), { clientRequestId: order.requestId }))
      if (!found || found.status === 'ready_to_freeze') throw new Error('creation_m1_finish_invalid')
      // The flags are left alone here: the watcher resets them when the chat changes, and by now
      // they may belong to its run.
      if (!run.isLive()) return false
      apply(found, run.key)
      if (working.value) poll(POLL_MS)
      isDone = true
    } catch (error) {
      if (!run.isLive()) return false
      // A refusal is final, so the intent goes. After another error the server may still have the
      // job, so the intent stays and a check two seconds later finds out.
      if (isRefusal(error)) {
        clearIntent(run.key)
        readFailed.value = true
      } else {
        uncertain.value = true
        poll(POLL_MS)
      }
    }
    submitting.value = false
    return isDone
  }

  // A forced check may send the intent again when the server has no job. An unforced one, from
  // polling or refresh, leaves it unsent.
  async function check(isForced: boolean): Promise<void> {
    if (submitting.value || checking.value) return
    const run = runs.begin()
    if (!run) return
    checking.value = true
    let mustSubmit = false
    try {
      const found = readJob(await requestCreation(finishPath(run.chatId)))
      if (!run.isLive()) return
      readFailed.value = false
      if (found) {
        uncertain.value = false
        apply(found, run.key)
      }
      // The server asks for a second word before it closes the file.
      const waits = found?.status === 'ready_to_freeze' && (isForced || found.jobId !== submittedJobId)
      // Nothing is sent without an intent. When j1 is first found in ready_to_freeze, it is
      // submitted and remembered; the next unforced check that finds j1 still there leaves it,
      // while a forced one sends again.
      mustSubmit = intent.value !== null && (waits || (!found && isForced))
      if (mustSubmit) submittedJobId = found?.jobId ?? null
      else if (working.value) poll(POLL_MS)
    } catch {
      if (!run.isLive()) return
      // While a job works or a sending is uncertain, a failed read isn't shown as a failure of its
      // own.
      readFailed.value = !working.value && !uncertain.value
      if (working.value) poll(SLOW_POLL_MS)
    }
    // Comes before submit, which begins a run of its own and makes this one void.
    checking.value = false
    if (mustSubmit) await submit()
  }

  // Runs at once for the first chat too. The old run ends first, and the flags are cleared before
  // check, which would return early if submitting or checking were still set. Watching the key and
  // not the context keeps a new object for the same chat from starting everything over.
  const stopWatching = watch(
    runs.key,
    (key) => {
      runs.end()
      task.value = null
      for (const flag of [submitting, checking, uncertain, readFailed]) flag.value = false
      submittedJobId = null
      intent.value = key ? readIntent(intentKey(key)) : null
      requested.value = intent.value !== null
      if (key) void check(true)
    },
    { immediate: true },
  )

  function dispose(): void {
    runs.end()
    stopWatching()
  }
  // The second argument keeps Vue from warning when there is no active scope. Disposing by hand as
  // well does no harm.
  onScopeDispose(dispose, true)

  return {
    task,
    submitting,
    checking,
    uncertain,
    readFailed,
    requested,
    working,
    dispose,
    // Works while a sending is uncertain too, and then repeats the same intent.
    start: async (): Promise<boolean> => !working.value && submit(),
    check: (): Promise<void> => check(true),
    refresh: (): Promise<void> => check(false),
  }
}
export type M1FinishRoom = ReturnType<typeof useM1FinishIntent>
