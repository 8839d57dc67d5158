/*
 * Poses the recorders of each system on top of the same kind of take, and plays out the trouble
 * chosen in the pose. Android's media recorder stores its file as soon as it is stopped; the iOS
 * recorder and the recorder manager share a delayed ending that stores the file and reports later.
 * Nobody here waits for the storing, since reads in the file module do.
 */
import type { AndroidMediaRecorder, AppAudioRecorder, RecorderManagerModule, ShellModules } from '@/platform/shell'
import { keepRecording } from '../files'
import { poseStreamingRecorder } from './streaming-recorder'
import { startTake, type PosedTake } from './take'
import type { Pose } from '../pose'

const BREAKS_AFTER_MS = 1500
const LATE_MS = 5000
const ANSWERS_AFTER_MS = 60

/** Every phone records in a way of its own, and all hear the same. */
export function poseRecorders(pose: Pose): Partial<ShellModules> {
  if (pose.system === 'android') {
    return {
      lumoStreamingRecorder: poseStreamingRecorder(pose),
      androidMediaRecorder: { create: () => ofAndroid(pose) },
    }
  }
  return pose.system === 'ios'
    ? { appAudioRecorder: { create: () => ofIos(pose) } }
    : { recorderManager: poseRecorderManager(pose) }
}

function refuseWhenPosed({ recorder }: Pose): void {
  // Callers run this before they start a take, so a refusal never opens the microphone.
  if (recorder === 'refuses') throw Object.assign(new Error('The microphone is taken'), { code: 3 })
}

function ofAndroid(pose: Pose): AndroidMediaRecorder {
  let take: PosedTake | undefined
  let path = ''
  let onError: (() => void) | undefined
  // Settings are accepted without effect: the take is a WAV file whatever format was asked for.
  const isSet = (): void => undefined
  return {
    setAudioSource: isSet,
    setOutputFormat: isSet,
    setAudioEncoder: isSet,
    setAudioSamplingRate: isSet,
    setAudioChannels: isSet,
    setAudioEncodingBitRate: isSet,
    prepare: isSet,
    setOutputFile: (file) => void (path = file),
    onError: (listener) => void (onError = listener),
    start() {
      refuseWhenPosed(pose)
      take = startTake(pose)
      // Only the listener is told. The take goes on hearing until it is stopped or released.
      if (pose.recorder === 'breaks') setTimeout(() => onError?.(), BREAKS_AFTER_MS)
    },
    stop() {
      if (take) keepRecording(path, take.end().file)
    },
    release: () => void take?.end(),
    getMaxAmplitude: () => take?.takePeak() ?? 0,
  }
}

/** Tells what became of a take a little later, as it was posed. */
function endLater(
  pose: Pose,
  take: PosedTake,
  path: string,
  tell: (path: string | undefined, durationMs: number) => void,
): void {
  // The take ends in any case, so the microphone is let go even when no report will follow.
  const { file, durationMs } = take.end()
  if (pose.recorder === 'never-stops') return
  const hasFile = pose.recorder !== 'no-file'
  // Storing begins before the report is scheduled, so a reader who hears of the path finds the
  // write pending or done.
  if (hasFile) keepRecording(path, file)
  const delayMs = pose.recorder === 'late' ? LATE_MS : ANSWERS_AFTER_MS
  setTimeout(() => tell(hasFile ? path : undefined, durationMs), delayMs)
}

function ofIos(pose: Pose): AppAudioRecorder {
  let stop: (() => void) | undefined
  return {
    record({ format, filename }, done, fail) {
      refuseWhenPosed(pose)
      const take = startTake(pose)
      const path = `${filename}${Date.now()}.${format}`
      // A missing file is reported as success with an empty path, not through the failure
      // callback.
      stop = () => endLater(pose, take, path, (ended) => done(ended ?? ''))
      if (pose.recorder === 'breaks') setTimeout(() => (take.end(), fail(new Error('interrupted'))), BREAKS_AFTER_MS)
    },
    stop() {
      stop?.()
      // A second stop then does nothing, rather than ending and reporting the same take twice.
      stop = undefined
    },
  }
}

/** One object for all recordings, so a late report may belong to an earlier one. */
function poseRecorderManager(pose: Pose): RecorderManagerModule {
  let take: PosedTake | undefined
  let limit: ReturnType<typeof setTimeout> | undefined
  let onStop: Parameters<RecorderManagerModule['onStop']>[0] | undefined
  let onError: Parameters<RecorderManagerModule['onError']>[0] | undefined

  function stop(): void {
    // Without this, the time limit of a recording stopped by hand could cut off the next one, as
    // they share this object.
    clearTimeout(limit)
    if (!take) return
    // The listener is looked up when the report is due, so one set after the stop still hears it.
    endLater(pose, take, `_doc/recording-${Date.now()}.aac`, (tempFilePath, duration) =>
      onStop?.({ tempFilePath, duration }),
    )
    take = undefined
  }

  return {
    onStop: (listener) => void (onStop = listener),
    onError: (listener) => void (onError = listener),
    start({ duration }) {
      // This recorder tells its error listener of a refusal, where the other two in this file
      // throw.
      if (pose.recorder === 'refuses') return onError?.({ errMsg: 'The microphone is taken' })
      // Kept apart from the shared variable, so that a posed break ends this very take even if
      // another has started since.
      const own = startTake(pose)
      take = own
      limit = setTimeout(stop, duration)
      if (pose.recorder === 'breaks')
        setTimeout(() => (own.end(), onError?.({ errMsg: 'interrupted' })), BREAKS_AFTER_MS)
    },
    stop,
  }
}
