/*
 * Reads the file of the current take and sends its bytes to a decoder in the view module, which
 * answers through `receiveWaveform`. The counter `latest` holds both halves together: every change
 * of path raises it, and bytes or peaks that carry an older number are dropped.
 */
import { shallowReadonly, shallowRef, watch } from 'vue'
import { readLocalFileBytes } from '@/platform/local-file-bytes'
import { useViewModule } from '@/platform/view-link'
import type { CeremonyRecording } from './ceremony-recording'
import { ceremonyWaveformDecoder, type WaveformCalls, type WaveformWatched } from './take-waveform.view'

const LARGEST_FILE = 8 * 1024 * 1024

/** How the sample that is there sounds, as bars. Null until it is known, and for files that are too large. */
export function useTakeWaveform(take: () => CeremonyRecording | null) {
  const waveform = shallowRef<readonly number[] | null>(null)
  let latest = 0
  const decoder = useViewModule<WaveformWatched, WaveformCalls>(ceremonyWaveformDecoder, {
    receiveWaveform({ id, peaks }) {
      if (id === latest) waveform.value = peaks
    },
  })

  async function read({ savedFilePath, sizeBytes }: CeremonyRecording): Promise<void> {
    const id = latest
    const limits = { declaredBytes: sizeBytes, maxBytes: LARGEST_FILE }
    // A failed read becomes null, nothing is decoded, and the waveform simply stays null.
    const bytes = await readLocalFileBytes(savedFilePath, undefined, limits).catch(() => null)
    if (bytes && id === latest) decoder.set('request', { id, encoded: new Uint8Array(bytes) })
  }

  watch(
    () => take()?.savedFilePath,
    () => {
      // Raised even when the take was removed, so that a read still under way can't bring its bars
      // back.
      latest += 1
      waveform.value = null
      const recording = take()
      if (recording && recording.sizeBytes <= LARGEST_FILE) void read(recording)
    },
    { immediate: true },
  )
  return shallowReadonly(waveform)
}
