/*
 * Checks that the waveform belongs to the current take, even when the file of an earlier one
 * arrives last, and that a file over the limit is never read. File reading and audio decoding are
 * replaced by stubs, so the test decides when each read ends and what it sounds like.
 */
import { shallowRef } from 'vue'
import { afterEach, expect, it, vi } from 'vitest'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import type { CeremonyRecording } from './ceremony-recording'
import { useTakeWaveform } from './use-take-waveform'

afterEach(closePageSetups)

const takeOf = (savedFilePath: string, sizeBytes = 2): CeremonyRecording => ({
  savedFilePath,
  sizeBytes,
  durationMs: 9000,
  fileExtension: 'm4a',
  mimeType: 'audio/mp4',
})

it('shows the sample that is there, and not the one that was read for longer', async () => {
  const reads = new Map<string, (bytes: Uint8Array) => void>()
  // Each read stays open until the test calls the function kept under its path, which allows the
  // second file to finish first.
  const read = (path: string) => new Promise<Uint8Array>((resolve) => reads.set(path, resolve))
  vi.stubGlobal('tavloShell', { modules: { files: { read } } })
  // Its second byte says how loud a file is at its end.
  class Decoder {
    decodeAudioData = async (file: ArrayBuffer) => ({
      numberOfChannels: 1,
      // 300 samples make 30 bars of 10: bars 0 to 14 are 1, and bars 15 to 29 take the file's
      // second byte.
      getChannelData: () => new Float32Array(300).fill(1, 0, 150).fill(new Uint8Array(file)[1] ?? 0, 150),
    })
  }
  vi.stubGlobal('OfflineAudioContext', Decoder)

  const take = shallowRef<CeremonyRecording | null>(takeOf('first'))
  const { result: waveform } = openPageSetup(() => useTakeWaveform(() => take.value))
  take.value = takeOf('second')
  await vi.waitFor(() => expect([...reads.keys()]).toEqual(['first', 'second']))
  reads.get('second')?.(Uint8Array.of(0, 0))
  await vi.waitFor(() => expect(waveform.value).toEqual(Array.from({ length: 30 }, (_, bar) => (bar < 15 ? 1 : 0))))
  const shown = waveform.value
  reads.get('first')?.(Uint8Array.of(0, 1))
  // Gives a late result time to arrive; without the wait the next line would pass too early.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(waveform.value).toBe(shown)

  // One byte over the limit.
  take.value = takeOf('huge', 8 * 1024 * 1024 + 1)
  await vi.waitFor(() => expect(waveform.value).toBeNull())
  expect(reads.has('huge')).toBe(false)
})
