/*
 * Poses the parts of a phone's shell that deal with voice samples, and runs the page code that
 * uses them. `poseCeremonyPhone` puts its modules on the global `tavloShell` and gives back
 * `phone`, whose fields a test may change at any time, since the modules read them when they are
 * called. A recording goes from `start` through `stop` into `temporary`, and enters `files` when
 * it is saved. `openVoicePage` runs `useCeremonyVoice` on a draft line that `signIn` can exchange,
 * and collects what it tells.
 */
import { onScopeDispose, shallowRef } from 'vue'
import { vi } from 'vitest'
import type { DraftLine } from '@/features/launch/apply/draft-line'
import { useCeremonyVoice } from '@/features/launch/apply/use-ceremony-voice'
import { whileSame } from '@/lib/while-same'
import type { PermissionAnswer, ReaderAudioListener, RecorderManagerModule } from '@/platform/shell'
import { openPageSetup } from './page-setup'

/** What a phone tells of a file with a sample. */
export const factsOf = (savedFilePath: string, durationMs = 9000) => ({
  savedFilePath,
  durationMs,
  sizeBytes: 40_000,
  fileExtension: 'm4a',
  mimeType: 'audio/x-m4a',
})

/** A phone on which samples of a voice are recorded, picked, kept and heard. `slowly` says how long it takes for anything. */
export function poseCeremonyPhone(slowly = async (): Promise<void> => undefined) {
  /** Samples that are kept, and what was recorded and isn't. */
  const files = new Set<string>()
  // Saving doesn't take a recording out of here; that is left to `nativeFiles.remove`.
  const temporary = new Set<string>()
  const phone = {
    microphone: 'granted' as PermissionAnswer,
    isFull: false,
    isScreenKeptOn: false,
    /** Since when somebody is being recorded. */
    listeningSince: undefined as number | undefined,
    /** The newest recording. */
    takes: 0,
    picks: async (_accountId: string): Promise<unknown> => null,
    hear: ((): void => undefined) as ReaderAudioListener,
    // A call leaves no file: the take ends without a report, and an error is told if one was
    // running.
    endByCall(): void {
      if (endTake() !== undefined) fail(new Error('a call'))
    },
  }
  let report: Parameters<RecorderManagerModule['onStop']>[0] = () => undefined
  let fail: (error: unknown) => void = () => undefined
  let limit: ReturnType<typeof setTimeout> | undefined

  /** Gives how long it took, or nothing when there was none. */
  function endTake(): number | undefined {
    clearTimeout(limit)
    const { listeningSince } = phone
    phone.listeningSince = undefined
    return listeningSince && Date.now() - listeningSince
  }
  async function stop(): Promise<void> {
    // The take is ended and measured before the wait, so slowness doesn't lengthen it, and a
    // second `stop` meanwhile finds nothing. One of 0 ms still counts.
    const duration = endTake()
    if (duration === undefined) return
    const tempFilePath = `_doc/${(phone.takes += 1)}.m4a`
    await slowly()
    temporary.add(tempFilePath)
    report({ tempFilePath, duration })
  }
  // A full phone throws before anything is kept. Without a length the facts say 9000 ms, the
  // default of `factsOf`.
  function save(path: string, durationMs?: number): object {
    if (phone.isFull) throw new Error('ceremony_recording_store_failed')
    files.add(path)
    return factsOf(path, durationMs)
  }

  const modules = {
    recorderManager: {
      // Asked for 10 000 ms on a posed clock, a take ends by itself after 10 016 and reports that
      // length.
      start({ duration }: { duration: number }) {
        if (phone.listeningSince) throw new Error('busy')
        phone.listeningSince = Date.now()
        // Recorders end a few frames late.
        limit = setTimeout(stop, duration + 16)
      },
      stop,
      onStop: (listener: typeof report) => void (report = listener),
      onError: (listener: typeof fail) => void (fail = listener),
    },
    lumoPremiereCeremonyNative: {
      async saveRecording(path: string, accountId: string, durationMs?: number) {
        await slowly()
        return save(`${accountId}:${path}`, durationMs)
      },
      statRecording: async (path: string) => factsOf(path),
      async deleteRecording(path: string) {
        await slowly()
        files.delete(path)
      },
      pickRecording: (accountId: string) => phone.picks(accountId),
      // Just the newest listener is kept. Playing tells it of the start; whatever follows has to
      // be told through `phone.hear`.
      prepareReaderAudio: (_id: string, _path: string, _startMs: number, listener: ReaderAudioListener) =>
        void (phone.hear = listener),
      playReaderAudio: () => phone.hear('playing', 0),
      closeReaderAudio: () => undefined,
    },
    permissions: {
      status: () => 'undecided',
      async request() {
        await slowly()
        // Read after the wait, so the answer can still change while the request is open.
        return phone.microphone
      },
    },
    nativeFiles: { remove: async (path: string) => void temporary.delete(path) },
    screenAwake: { keep: (isWanted: boolean) => void (phone.isScreenKeptOn = isWanted) },
  }
  vi.stubGlobal('tavloShell', { modules })
  return { phone, files, temporary, save }
}

/** The voice's part of an application's page. */
export function openVoicePage(line: DraftLine) {
  const told: string[] = []
  /** Those of them that ask for another file. */
  const faults: string[] = []
  // Shallow, because a deep ref would unwrap refs held in the line, which is read by
  // `draft.value`. A new wrapper marks a new owner, so signing in with the same line keeps the old
  // one.
  const owner = shallowRef({ line })
  let isAlive = true
  const page = openPageSetup(() => {
    onScopeDispose(() => (isAlive = false))
    return useCeremonyVoice({
      line: () => owner.value.line,
      fields: () => ({ creatorWords: '', curtainThanks: '', selectedSlotId: null, ...owner.value.line.draft.value }),
      captureVisit: () =>
        whileSame(
          () => isAlive,
          () => owner.value,
        ),
      showStatus(message, kind) {
        if (message) told.push(message)
        if (kind === 'fault') faults.push(message)
      },
      change: (fields) => void owner.value.line.tell({ type: 'typed', fields }),
      isBusy: () => false,
    })
  })
  return {
    voice: page.result,
    hide: page.hide,
    told,
    faults,
    owner: () => owner.value.line.accountId,
    signIn(next: DraftLine): void {
      if (next !== owner.value.line) owner.value = { line: next }
    },
  }
}
