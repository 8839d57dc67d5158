/*
 * Gives two clips to play, each from a build setting or, when that is blank after trimming, from a
 * public sample video.
 */
import { readBuildSetting } from '@/lib/build-settings'

const PUBLIC_CLIPS = 'https://interactive-examples.mdn.mozilla.net/media/cc0-videos'

export const PROBE_CLIPS = [
  {
    mediaId: 'stage0-clip-a',
    sourceUrl: readBuildSetting('LUMO_STAGE0_CLIP_A_URL').trim() || `${PUBLIC_CLIPS}/flower.mp4`,
  },
  {
    mediaId: 'stage0-clip-b',
    sourceUrl: readBuildSetting('LUMO_STAGE0_CLIP_B_URL').trim() || `${PUBLIC_CLIPS}/friday.mp4`,
  },
] as const
