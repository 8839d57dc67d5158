/*
 * Checks how the bridge and the picker turn what a phone tells of a sound file into a recording,
 * and when they delete the file instead. `pose` puts a shell on `window`, builds the real bridge
 * and picker over it, and collects the deleted paths. The shell has to be there first, since
 * creating the picker already looks up the system and its modules.
 */
import { afterEach, expect, it, vi } from 'vitest'
import type { DocumentModule, VoiceSampleModule } from '@/platform/shell'
import { createCeremonyRecordingPicker, createPremiereCeremonyNative } from './ceremony-native'

const facts = {
  savedFilePath: '/voice/1.m4a',
  durationMs: 30_000,
  sizeBytes: 9,
  fileExtension: 'm4a',
  mimeType: 'audio/mp4',
}

/** A phone that tells this of each file. */
function pose(told: unknown, family = 'app', choose?: DocumentModule['choose']) {
  const deleted: string[] = []
  const samples: VoiceSampleModule = {
    // Picking, saving and asking later give the same answer, so one row of a table tests all three
    // ways into `normalizeCeremonyTake`.
    pickRecording: async () => told,
    saveRecording: async () => told,
    statRecording: async () => told,
    deleteRecording: async (path) => void deleted.push(path),
  }
  const player = {
    prepareReaderAudio: vi.fn(),
    playReaderAudio: vi.fn(),
    pauseReaderAudio: vi.fn(),
    closeReaderAudio: vi.fn(),
  }
  window.tavloShell = {
    ready: Promise.resolve(),
    modules: {
      system: { read: () => ({ family }) },
      lumoPremiereCeremonyNative: { ...player, ...samples },
      documents: choose && { choose },
    },
  }
  const bridge = createPremiereCeremonyNative()
  return { bridge, deleted, pick: createCeremonyRecordingPicker(bridge) }
}
afterEach(() => delete window.tavloShell)

// 30 016 ms is within 30 000 + 1000, so it is cut to 30 000. The odd MIME name is trimmed,
// lowercased and mapped to audio/mp4.
it.each([
  ['the full 30 s, which end a little late', { durationMs: 30_016 }, {}],
  ['another name of its kind', { mimeType: ' Audio/X-M4A ' }, {}],
  ['an MP3', { fileExtension: 'mp3', mimeType: 'audio/mpeg' }, { fileExtension: 'mp3', mimeType: 'audio/mpeg' }],
])('takes %s, and tells the same of it later', async (_case, told, expected) => {
  const { bridge, pick, deleted } = pose({ ...facts, ...told })
  const recording = { ...facts, ...expected }
  expect(await bridge.saveRecording('/tmp/1', 'p1', 30_016)).toEqual(recording)
  expect(await bridge.statRecording('/voice/1.m4a', 'p1')).toEqual(recording)
  expect(await pick?.('p1')).toEqual(recording)
  expect(deleted).toEqual([])
})

// 31 001 ms is 1 ms past the overrun, so it isn't cut and breaks the maximum. WAV has no entry
// among the MIME names, and the extension must match in case.
it.each([
  ['is longer', { durationMs: 31_001 }],
  ['is empty', { sizeBytes: 0 }],
  ['is a WAV', { fileExtension: 'wav', mimeType: 'audio/wav' }],
  ['has a name that says something else', { fileExtension: 'M4A' }],
])('keeps no file that %s', async (_case, told) => {
  const { bridge, pick, deleted } = pose({ ...facts, ...told })
  await expect(bridge.saveRecording('/tmp/1', 'p1')).rejects.toThrow('unsupported_recording_format')
  await expect(pick?.('p1')).rejects.toThrow('unsupported_recording_format')
  // One deletion is for the save, the other for the pick.
  expect(deleted).toEqual(['/voice/1.m4a', '/voice/1.m4a'])
})

// A rejection with "cancel" in its message becomes an empty path, which gives null without a save.
it.each([
  ['picks a file', async () => '/downloads/1.m4a', facts],
  ['goes back', () => Promise.reject(new Error('chooseFile:fail cancel')), null],
  ['picks nothing', async () => '', null],
])('saves what was picked on HarmonyOS when somebody %s', async (_case, choose, expected) => {
  expect(await pose(facts, 'app-harmony', choose).pick?.('p1')).toEqual(expected)
})

it('has no picker where HarmonyOS has none', () => {
  expect(pose(facts, 'app-harmony').pick).toBeUndefined()
})
