import { createAudioPlayer, type AudioPlayer } from '@/platform/audio-player'
import { localPathOf } from '@/platform/reader-audio'
import type { AssetMediaSource } from './asset-library-port'

const LARGEST_BYTES = 20_971_520
const LOOK_EACH_MS = 100
const WITHIN_MS = 10_000

/** What is wrong with a picked file, or an empty text. "cancelled" when nobody wants to know any more. */
export function probeAudioFile(source: AssetMediaSource): { problem: Promise<string>; cancel(): void } {
  const problem = problemOfFacts(source)
  if (problem) return { problem: Promise.resolve(problem), cancel: () => undefined }
  let end: (problem: string) => void = () => undefined
  return {
    problem: new Promise((resolve) => (end = listenTo(source.filePath, resolve))),
    cancel: () => end('cancelled'),
  }
}

function problemOfFacts({ filePath, byteCount, mimeType, file }: AssetMediaSource): string {
  const bytes = file?.size ?? byteCount
  if (!filePath || bytes === 0 || (bytes ?? 0) > LARGEST_BYTES) return '请选择非空且不超过 20MB 的音频文件'
  const type = file?.type ?? mimeType
  // Browsers take every ".webm" for a film. Whether there is something to hear shows when it is played.
  return !type || type.startsWith('audio/') || type === 'video/webm' ? '' : '请选择音频文件'
}

/** Reads as much as it takes to know how long it is. */
function listenTo(filePath: string, tell: (problem: string) => void): (problem: string) => void {
  let look: ReturnType<typeof setInterval> | undefined
  let player: AudioPlayer | undefined
  const end = (problem: string): void => {
    clearInterval(look)
    clearTimeout(limit)
    player?.destroy()
    tell(problem)
  }
  const fail = (): void => end('无法读取此音频，请更换文件后重试')
  const limit = setTimeout(fail, WITHIN_MS)
  const check = (): void => void (player && player.durationSeconds() > 0 && end(''))
  player = createAudioPlayer({
    url: localPathOf(filePath),
    listener(event) {
      if (event === 'failed') return fail()
      if (event !== 'ready' || look) return
      look = setInterval(check, LOOK_EACH_MS)
      check()
    },
  })
  if (!player) end('当前设备无法读取音频，请使用录音')
  return end
}
