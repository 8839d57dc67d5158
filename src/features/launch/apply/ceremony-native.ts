import * as v from 'valibot'
import { decodeOrNull } from '@/lib/decode'
import { isObjectRecord } from '@/lib/object-record'
import { requestPermission, type PermissionAnswer } from '@/platform/permissions'
import { shellModule, type VoiceSampleModule } from '@/platform/shell'
import { isHarmonyOsApp, readSystemInfo } from '@/platform/system-info'
import { ceremonyRecordingSchema, LONGEST_TAKE_MS, type CeremonyRecording } from './ceremony-recording'

/** The files with voice samples, which belong to one account each. Every call may fail. */
export interface CeremonyNativeBridge {
  /** Lets the system ask where that is needed. */
  requestMicrophonePermission(): Promise<PermissionAnswer>
  /** Keeps a copy of a file. One that can't be a sample fails with "unsupported_recording_format" and leaves nothing. */
  saveRecording(temporaryPath: string, accountId: string, durationMs?: number): Promise<CeremonyRecording>
  /** Tells the same as `saveRecording` did. Fails when the file is gone. */
  statRecording(savedFilePath: string, accountId: string): Promise<CeremonyRecording>
  deleteRecording(savedFilePath: string, accountId: string): Promise<void>
}

/** Lets the user pick a file and keeps a copy. Null when nothing was picked. */
export type CeremonyRecordingPicker = (accountId: string) => Promise<CeremonyRecording | null>

const UNSUPPORTED_RECORDING = 'unsupported_recording_format'
const PICKED_KINDS = ['.mp3', '.m4a']

/** In a browser every call fails with "app_required". */
export function createPremiereCeremonyNative(): CeremonyNativeBridge {
  return {
    async requestMicrophonePermission() {
      voiceSamples()
      return requestPermission('microphone')
    },
    async saveRecording(temporaryPath, accountId, durationMs) {
      const { saveRecording = isMissing } = voiceSamples()
      return takeOver(await saveRecording(temporaryPath, accountId, durationMs), accountId)
    },
    async statRecording(savedFilePath, accountId) {
      const { statRecording = isMissing } = voiceSamples()
      const recording = normalizeCeremonyTake(await statRecording(savedFilePath, accountId))
      if (!recording) throw new Error(UNSUPPORTED_RECORDING)
      return recording
    },
    async deleteRecording(savedFilePath, accountId) {
      const { deleteRecording = isMissing } = voiceSamples()
      await deleteRecording(savedFilePath, accountId)
    },
  }
}

/** Undefined on phones without a picker for sounds. */
export function createCeremonyRecordingPicker(bridge: CeremonyNativeBridge): CeremonyRecordingPicker | undefined {
  if (!__PHONE__) return undefined
  if (isHarmonyOsApp(readSystemInfo())) {
    const choose = shellModule('documents')?.choose
    return choose && ((accountId) => pickDocument(choose, bridge, accountId))
  }
  const pick = voiceSamples().pickRecording
  return (
    pick &&
    (async (accountId) => {
      const facts = await pick(accountId)
      return facts ? takeOver(facts, accountId) : null
    })
  )
}

async function pickDocument(
  choose: (extensions: readonly string[]) => Promise<string>,
  bridge: CeremonyNativeBridge,
  accountId: string,
): Promise<CeremonyRecording | null> {
  const path = await choose(PICKED_KINDS).catch((error: unknown) => {
    if (error instanceof Error && /cancel/i.test(error.message)) return ''
    throw error
  })
  return path ? bridge.saveRecording(path, accountId) : null
}

function voiceSamples(): Partial<VoiceSampleModule> {
  if (!__PHONE__) throw new Error('app_required')
  return shellModule('lumoPremiereCeremonyNative') ?? {}
}

async function isMissing(): Promise<never> {
  throw new Error('native_error:native_bridge_unavailable')
}

async function takeOver(facts: unknown, accountId: string): Promise<CeremonyRecording> {
  const recording = normalizeCeremonyTake(facts)
  if (recording) return recording
  const path = isObjectRecord(facts) && typeof facts.savedFilePath === 'string' ? facts.savedFilePath : ''
  // What is left of it after this can only be cleared away with the account.
  if (path)
    await voiceSamples()
      .deleteRecording?.(path, accountId)
      .catch(() => undefined)
  throw new Error(UNSUPPORTED_RECORDING)
}

/** A recorder that ends by itself after 30 s ends a few frames late. */
const OVERRUN_MS = 1000

/** Phones name MP4 in several ways. None records WAV. */
const MIME_TYPES = new Map([
  ['audio/mpeg', 'audio/mpeg'],
  ['audio/mp4', 'audio/mp4'],
  ['audio/x-m4a', 'audio/mp4'],
  ['audio/m4a', 'audio/mp4'],
])

const phoneFactsSchema = v.looseObject({ durationMs: v.number(), mimeType: v.string() })

/** What the phone tells of a file, as drafts keep it. Nothing when the file can't be a sample. */
export function normalizeCeremonyTake(facts: unknown): CeremonyRecording | null {
  if (!v.is(phoneFactsSchema, facts)) return null
  const { durationMs } = facts
  return decodeOrNull(ceremonyRecordingSchema, {
    ...facts,
    durationMs: durationMs <= LONGEST_TAKE_MS + OVERRUN_MS ? Math.min(durationMs, LONGEST_TAKE_MS) : durationMs,
    mimeType: MIME_TYPES.get(facts.mimeType.trim().toLowerCase()),
  })
}
