/*
 * Plays one address through the video player adapter and keeps a short log of what the surface
 * reports. play() binds the trimmed address under a new generation, the adapter hands back a
 * surface and commands to draw, and follow() sorts the events that return. The generation is
 * shared by play() and follow(), so a late report can't overwrite the current state. Call it
 * inside a Vue scope, whose end disposes the adapter.
 */
import { computed, onScopeDispose, readonly, ref, shallowRef } from 'vue'
import type { SurfaceEvent } from '@/components/consume/player-types'
import { numberCommand, surfaceCommandSender, type NumberedSurfaceCommand } from '@/components/consume/surface-commands'
import { createVideoPlayerAdapter } from '@/components/consume/video-player-adapter'
import type { VideoSurface } from '@/components/consume/video-surface'

/** Where a machine that stitches videos together offers its playlist by default. */
const TEST_PLAYLIST = 'http://localhost:8017/stitched.m3u8'
const MEDIA_ID = 'stitch-spike'
const MAX_LINES = 60
const JUMP_SECONDS = 30

/**
 * The extension counts only at the end or before a query or fragment: "a.m3u8?t=1" is HLS,
 * "a.m3u8.mp4" is not. The result is a label and isn't passed to the adapter.
 */
export const protocolLabelOf = (address: string): string =>
  /\.m3u8(?:[?#]|$)/i.test(address.trim()) ? 'HLS (m3u8)' : 'MP4/其他'

/** Plays a playlist of several videos without a player controller, and notes all that its surface tells. */
export function useStitchSpike() {
  const address = ref(TEST_PLAYLIST)
  const surface = shallowRef<VideoSurface | null>(null)
  const command = shallowRef<NumberedSurfaceCommand | null>(null)
  const lines = shallowRef<readonly string[]>([])
  const positionSeconds = ref(0)
  const failureCode = ref('')
  const protocol = computed(() => protocolLabelOf(address.value))
  let generation = 0
  let commandCount = 0

  const adapter = createVideoPlayerAdapter({
    surfaceIdPrefix: MEDIA_ID,
    renderSurface(next) {
      surface.value = next
      if (!next) command.value = null
    },
    createContext: (surfaceId) =>
      surfaceCommandSender(surfaceId, (next) => {
        // The count runs on across bindings, so a later command gets a higher number.
        commandCount += 1
        command.value = numberCommand(next, commandCount, command.value)
      }),
  })
  adapter.subscribe(follow)
  onScopeDispose(adapter.dispose)

  function log(text: string): void {
    const time = new Date().toLocaleTimeString('zh-CN', { hourCycle: 'h23' })
    // Assigns a new array, because a shallowRef doesn't notice a push. The 61st line pushes out
    // the oldest.
    lines.value = [...lines.value, `${time} ${text}`].slice(-MAX_LINES)
  }

  function follow(event: SurfaceEvent): void {
    // A surface that was replaced may still report.
    const isCurrent = event.generation === generation
    if (event.type === 'progress') {
      if (isCurrent) positionSeconds.value = event.positionSeconds
    } else if (event.type === 'failed') {
      if (isCurrent) failureCode.value = event.code
      // A failure of a replaced surface is still logged, though it leaves failureCode alone.
      log(`failed code=${event.code}`)
    } else log(event.type)
  }

  function play(): void {
    const sourceUrl = address.value.trim()
    if (!sourceUrl) return log('url 为空，未绑定')
    failureCode.value = ''
    // Must rise before bind(), which passes it on for follow() to compare.
    generation += 1
    // Such a playlist grows while its premiere runs.
    const sourceOptions = { isGrowing: true }
    adapter.bind({ mediaId: MEDIA_ID, sourceUrl, generation, mediaGeneration: generation, sourceOptions })
    log(`bind generation=${generation} protocol=${protocol.value}`)
    adapter.play()
  }

  function enterAgain(): void {
    adapter.unbind()
    play()
  }

  function jump(): void {
    // Counts from the last reported position: 12.4 leads to 42.4, logged as "42s".
    const target = positionSeconds.value + JUMP_SECONDS
    adapter.seek(target)
    log(`seek -> ${target.toFixed(0)}s`)
  }

  return {
    address,
    protocol,
    surface,
    command,
    lines,
    positionSeconds: readonly(positionSeconds),
    failureCode: readonly(failureCode),
    play,
    enterAgain,
    jump,
  }
}
