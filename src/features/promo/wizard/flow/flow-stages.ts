/** Where the creator is on the way to the video. "unplaced": nobody knows yet. */
export type FlowStage = 'unplaced' | 'assets' | 'language' | 'generation'

/**
 * What a stage is about, which decides what is read there and what holds it up. "assets": persons, props and scenes are
 * chosen. "start": all of them are chosen, or still being confirmed, and the video waits for its creator. "video": it is
 * being made.
 */
export type FlowPhase = 'assets' | 'start' | 'video'

interface Stage {
  phase: FlowPhase
  /** Where the way back leads. Null: out of the wizard, or from one asset to the one before. */
  before: FlowStage | null
}

/** In their order. The page has a screen for each but the first. */
const STAGES: Readonly<Record<FlowStage, Stage>> = {
  unplaced: { phase: 'assets', before: null },
  assets: { phase: 'assets', before: null },
  language: { phase: 'start', before: 'assets' },
  generation: { phase: 'video', before: null },
}

export const phaseOf = (stage: FlowStage): FlowPhase => STAGES[stage].phase
export const stageBefore = (stage: FlowStage): FlowStage | null => STAGES[stage].before
