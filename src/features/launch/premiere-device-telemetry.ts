/*
 * Turns player snapshots into log lines, but only while it is switched on and the snapshot belongs
 * to the item that the server named. A snapshot is compared with what was told before, so that
 * most events come out on a change and not on each call. The caller has to set the item first and
 * then pass snapshots; a new film, switching off or a reset clears that memory. The build identity
 * is read and checked apart from this and handed in as an option.
 */
import * as v from 'valibot'
import { readBuildSetting } from '@/lib/build-settings'
import { positiveInteger } from '@/lib/decode'
import { serverNowMs } from '@/platform/clock'
import { writeLog } from '@/platform/log'
import type { StagePlayerSnapshot } from './live/live-controller-types'
import { isPlayableItem } from './live/program-items'

/**
 * Counted in characters and checked before parsing: 1024 still pass, 1025 don't.
 */
const MAX_IDENTITY_LENGTH = 1024

/**
 * One to 128 characters, the first a letter or digit. The bar is not allowed, which keeps the
 * joined keys of `keyOf` unambiguous.
 */
const telemetryId = v.pipe(v.string(), v.regex(/^[a-z\d][\w.:-]{0,127}$/i))

const buildIdentitySchema = v.object({
  packageName: telemetryId,
  versionName: telemetryId,
  versionCode: positiveInteger,
  sourceSha: v.pipe(v.string(), v.regex(/^[\da-f]{40}$/)),
  releaseId: telemetryId,
  bindingSha256: v.pipe(v.string(), v.regex(/^[\da-f]{64}$/)),
})
export type PremiereBuildIdentity = Readonly<v.InferOutput<typeof buildIdentitySchema>>

/**
 * This only tests: keys that the schema doesn't know stay on the value, whereas the parsed result
 * of `readPremiereBuildIdentity` comes without them.
 */
export const isPremiereBuildIdentity = (value: unknown): value is PremiereBuildIdentity =>
  v.is(buildIdentitySchema, value)

/** The build that runs here; none if the build's settings don't say it properly. */
export function readPremiereBuildIdentity(): PremiereBuildIdentity | undefined {
  const text = readBuildSetting('LUMO_DIAGNOSTICS_BUILD_IDENTITY')
  if (text.length > MAX_IDENTITY_LENGTH) return undefined
  // Text that is no JSON and JSON that breaks the schema both throw, and both mean that there is
  // no identity.
  try {
    return v.parse(buildIdentitySchema, JSON.parse(text))
  } catch {
    return undefined
  }
}

const itemSchema = v.object({
  premiereId: telemetryId,
  programItemId: telemetryId,
  mediaId: telemetryId,
  mediaGeneration: positiveInteger,
  deliveryId: telemetryId,
  itemType: v.pipe(
    v.string(),
    v.check((type) => isPlayableItem(type) && type !== 'credits'),
  ),
})
/** What the server says is on now. */
export type TelemetryItem = Readonly<v.InferOutput<typeof itemSchema>>

type Identity = Omit<TelemetryItem, 'itemType'>
/**
 * The item type is left out, so a film whose type alone changes keeps its key and its memory.
 */
const keyOf = ({ premiereId, programItemId, mediaId, mediaGeneration, deliveryId }: Identity): string =>
  [premiereId, programItemId, mediaId, mediaGeneration, deliveryId].join('|')

export function writePremiereTelemetryLine(message: string): void {
  writeLog({ level: 'info', source: 'features/launch/premiere-device-telemetry', message, androidTag: 'LUMOPremiere' })
}

interface TelemetryOptions {
  enabled?: boolean
  buildIdentity?: PremiereBuildIdentity
  sink?: (line: string) => void
}

/**
 * No real position gives second -1, so a film that starts at 0 still tells its first progress.
 */
const NOTHING_TOLD = { isBound: false, hasPicture: false, isOver: false, second: -1, audioState: '' }
/**
 * NaN, infinite and negative times become 0; JSON would otherwise turn the first two into null.
 */
const secondsOrZero = (seconds: number): number => (Number.isFinite(seconds) && seconds >= 0 ? seconds : 0)

export type PremiereDeviceTelemetry = ReturnType<typeof createPremiereDeviceTelemetry>

/** Writes into the log what a phone has played, so that it can be laid beside the server's program. It sends nothing. */
export function createPremiereDeviceTelemetry(options: TelemetryOptions = {}) {
  const { sink = writePremiereTelemetryLine, buildIdentity } = options
  let isEnabled = options.enabled === true
  let isDisposed = false
  let isDeviceTold = false
  let item: TelemetryItem | null = null
  let told = NOTHING_TOLD

  function write(record: object): void {
    sink(`LUMO_PREMIERE ${JSON.stringify({ schemaVersion: 1, ...record })}`)
  }

  // `reset` leaves this flag alone, so the device line isn't repeated for the next film.
  function tellDevice(): void {
    if (isDeviceTold || !buildIdentity) return
    isDeviceTold = true
    const observedAtUnixMs = Math.trunc(serverNowMs())
    write({ event: 'device-identity', ...buildIdentity, diagnosticsEnabled: true, observedAtUnixMs })
  }

  function reset(): void {
    item = null
    told = NOTHING_TOLD
  }

  function observePlayer(snapshot: StagePlayerSnapshot): void {
    const { identity, state } = snapshot
    // Both keys must agree in all five parts. A snapshot of the film before, arriving after the
    // item has changed, is dropped here and doesn't touch the memory.
    if (!isEnabled || isDisposed || !item || !identity || keyOf(identity) !== keyOf(item)) return
    const second = Math.trunc(secondsOrZero(snapshot.positionSeconds))
    const audioState = state.startsWith('audio-') ? state : ''
    const hasFailed = ['failed', 'audio-failed', 'unavailable'].includes(state)
    const isOver = state === 'ended' || state === 'audio-ended'
    // The old memory is kept for comparing while the new one is stored ahead of the writing.
    // `NOTHING_TOLD` is shared, so the memory is replaced and not changed in place.
    const before = told
    told = {
      isBound: true,
      second,
      audioState,
      hasPicture: before.hasPicture || snapshot.firstFrameObserved,
      isOver: before.isOver || isOver,
    }
    // Events are written in this order. A first snapshot at 12.1 seconds with a picture gives
    // bound, first-frame and progress; one at 12.9 after it gives none. The audio events compare
    // with the last audio state only, so going from ready to playing and back tells ready again. A
    // failure has no memory and repeats.
    const events: readonly (readonly [event: string, hasHappened: boolean])[] = [
      ['bound', !before.isBound],
      ['first-frame', told.hasPicture && !before.hasPicture],
      ['progress', second !== before.second],
      ['audio-ready', state === 'audio-ready' && before.audioState !== state],
      ['audio-playing', state === 'audio-playing' && before.audioState !== state],
      ['failed', hasFailed],
      ['ended', told.isOver && !before.isOver],
    ]
    // Stands before the loop so that the device line comes ahead of the first bound line.
    if (!before.isBound) tellDevice()
    for (const [event, hasHappened] of events) if (hasHappened) write(describe(event, item, snapshot, serverNowMs()))
  }

  return {
    setEnabled(value: boolean): void {
      isEnabled = value
      if (!value) reset()
    },
    /** An item that can't be told is none. Another type of the same film goes on where it was. */
    setAuthoritativeItem(value: unknown): void {
      const parsed = v.safeParse(itemSchema, value)
      const next = parsed.success ? parsed.output : null
      // An unusable item clears the memory as well, so the same film coming back after it is told
      // from the start.
      if ((next && keyOf(next)) !== (item && keyOf(item))) told = NOTHING_TOLD
      item = next
    },
    observePlayer,
    reset,
    // This is final: `setEnabled(true)` afterwards doesn't wake it up.
    dispose(): void {
      isDisposed = true
      reset()
    },
  }
}

/**
 * The position keeps its fraction here, 12.1 and not 12, although progress is judged by whole
 * seconds.
 */
function describe(event: string, item: TelemetryItem, snapshot: StagePlayerSnapshot, nowMs: number): object {
  const { premiereId, programItemId, mediaId, mediaGeneration, deliveryId, itemType } = item
  return {
    event,
    observedAtUnixMs: Math.trunc(nowMs),
    premiereId,
    programItemId,
    mediaId,
    mediaGeneration,
    deliveryId,
    itemType,
    playerState: snapshot.state,
    firstFrameObserved: snapshot.firstFrameObserved,
    positionSeconds: secondsOrZero(snapshot.positionSeconds),
    durationSeconds: secondsOrZero(snapshot.durationSeconds),
    audioBound: snapshot.audioBound,
  }
}
