/** The author speaks before the film and after it, in this order. */
export const CEREMONY_KINDS = ['opening', 'curtain'] as const
export type CeremonyKind = (typeof CEREMONY_KINDS)[number]

/**
 * The order counts: the stage controller finds the next motion by its index here, so 'speech' at 1
 * leads to 'outro' at 2, and a motion without a successor falls back to 'complete'.
 */
export const CEREMONY_MOTIONS = ['intro', 'speech', 'outro', 'complete'] as const
export type CeremonyMotion = (typeof CEREMONY_MOTIONS)[number]

/** A speech lasts as long as its sound. */
export const CEREMONY_PHASE_DURATIONS_MS = {
  opening: { intro: 3100, outro: 2100 },
  curtain: { intro: 3400, outro: 2400 },
} as const satisfies Record<CeremonyKind, { intro: number; outro: number }>

/** What the stage shows from so many milliseconds of a phase on. */
export interface CeremonyCue {
  readonly afterMs: number
  readonly key: string
  readonly label: string
}

/**
 * Each list begins at 0 and ascends, so a moment belongs to the last cue whose afterMs it has
 * reached: 1000 ms into the curtain's intro that is 'opening', until 2600 brings 'reveal'. In an
 * intro or outro the cues must stay below the phase's duration, as 2600 does below 3400, or the
 * phase is over before they are due.
 */
export const CEREMONY_STAGE_CUES: Readonly<Record<CeremonyKind, Record<CeremonyMotion, readonly CeremonyCue[]>>> = {
  opening: {
    intro: [
      { afterMs: 0, key: 'dimming', label: '直播中 · 灯光渐暗' },
      { afterMs: 1300, key: 'entrance', label: '直播中 · 主创登场' },
    ],
    speech: [{ afterMs: 0, key: 'speaking', label: '直播中 · 主创致辞' }],
    outro: [{ afterMs: 0, key: 'screening', label: '直播中 · 幕帘开启' }],
    complete: [{ afterMs: 0, key: 'screening', label: '直播中 · 等待正片' }],
  },
  curtain: {
    intro: [
      { afterMs: 0, key: 'closed', label: '谢幕即将开始' },
      { afterMs: 800, key: 'opening', label: '幕帘开启' },
      { afterMs: 2600, key: 'reveal', label: '主创登场' },
    ],
    speech: [{ afterMs: 0, key: 'speaking', label: '主创致谢中' }],
    outro: [
      { afterMs: 0, key: 'fade', label: '致谢结束' },
      { afterMs: 800, key: 'closing', label: '幕帘合上' },
    ],
    complete: [{ afterMs: 0, key: 'cta', label: '首映礼结束' }],
  },
}

export const ceremonyCuesFor = (kind: CeremonyKind, motion: CeremonyMotion): readonly CeremonyCue[] =>
  CEREMONY_STAGE_CUES[kind][motion]
