/**
 * Leads a viewer through five views, from the arrival to the finale. The reducer hands each action
 * to the handler of the current view, which answers with the fields to change, or with a falsy
 * value if the action doesn't apply there. Handlers alter nothing themselves; the reducer merges
 * their answer into a new record. Since only `reset` works in every view, the handlers alone keep
 * the order of the walk.
 */
export type RedCarpetView = 'intro' | 'portrait' | 'styling' | 'red-carpet' | 'finale'
export type RedCarpetRole = 'guest' | 'family' | 'audience'

/** The viewer's own photo, or one of the samples. */
export const RED_CARPET_PORTRAIT_IDS = ['local-photo', 'young-woman', 'mature-woman', 'middle-aged-man'] as const
export type RedCarpetPortraitId = (typeof RED_CARPET_PORTRAIT_IDS)[number]

/** `atMs`: when each begins while a sample is styled. */
export const RED_CARPET_STYLING_STEPS = [
  { atMs: 0, label: '正在确认人像' },
  { atMs: 1300, label: '正在匹配红毯造型' },
  { atMs: 2650, label: '记者席已准备就绪' },
] as const

/**
 * Its length is also the number of photos that leads to the finale.
 */
export const RED_CARPET_CUES = [
  { call: '看左边', reporter: '左侧记者', side: 'left' },
  { call: '看正前方', reporter: '正前方记者', side: 'center' },
  { call: '看右边', reporter: '右侧记者', side: 'right' },
] as const

export interface RedCarpetState {
  readonly view: RedCarpetView
  readonly role: RedCarpetRole
  readonly portraitId: RedCarpetPortraitId | null
  readonly consent: boolean
  readonly stylingStep: number
  /** Whose call it is to look at a camera. */
  readonly cueIndex: number
  /**
   * Goes up when a capture starts, not when it ends: during the first one it is 1 while `cueIndex`
   * is still 0.
   */
  readonly capturedCount: number
  readonly capturing: boolean
}

export type RedCarpetAction =
  | { type: 'reset' | 'enter' | 'start-styling' | 'styling-complete' | 'capture' | 'capture-complete' | 'advance' }
  | { type: 'select-role'; role: RedCarpetRole }
  | { type: 'select-portrait'; portraitId: RedCarpetPortraitId }
  | { type: 'set-consent'; consent: boolean }
  | { type: 'styling-step'; step: number }

export const createRedCarpetState = (): RedCarpetState => ({
  view: 'intro',
  role: 'family',
  portraitId: null,
  consent: false,
  stylingStep: 0,
  cueIndex: 0,
  capturedCount: 0,
  capturing: false,
})

/** One step of the walk. What doesn't apply gives back the very same record. */
export function redCarpetReducer(state: RedCarpetState, action: RedCarpetAction): RedCarpetState {
  // Handled before the views, as the finale ignores everything else.
  if (action.type === 'reset') return createRedCarpetState()
  const change = changeIn[state.view](state, action)
  return change ? { ...state, ...change } : state
}

/**
 * `false` comes from the `&&` chains and `undefined` from early returns; both mean that nothing
 * changes.
 */
type Change = Partial<RedCarpetState> | false | undefined

const changeIn: Record<RedCarpetView, (state: RedCarpetState, action: RedCarpetAction) => Change> = {
  intro(_, action) {
    if (action.type === 'select-role') return { role: action.role }
    return action.type === 'enter' && { view: 'portrait' }
  },

  portrait({ portraitId, consent }, action) {
    if (action.type === 'select-portrait') {
      // Tested at run time too, so an id that was merely cast to the type is ignored.
      const isKnown = RED_CARPET_PORTRAIT_IDS.includes(action.portraitId)
      // Each photo needs a consent of its own.
      return isKnown && { portraitId: action.portraitId, consent: false }
    }
    // Neither a consent nor a start counts before a portrait is chosen.
    if (!portraitId) return undefined
    if (action.type === 'set-consent') return { consent: action.consent }
    return action.type === 'start-styling' && consent && { view: 'styling', stylingStep: 0 }
  },

  styling({ stylingStep }, action) {
    if (action.type === 'styling-complete') {
      return { view: 'red-carpet', cueIndex: 0, capturedCount: 0, capturing: false }
    }
    if (action.type !== 'styling-step') return undefined
    const { step } = action
    // From step 0, both 1 and 2 pass, while 0, 1.5 and 3 don't. A late or repeated step can't turn
    // the progress back.
    const isAhead = Number.isInteger(step) && step > stylingStep && step < RED_CARPET_STYLING_STEPS.length
    return isAhead && { stylingStep: step }
  },

  'red-carpet'(state, { type }) {
    if (type === 'capture') return !state.capturing && capture(state)
    if (type === 'capture-complete') return state.capturing && completeCapture(state)
    // Without a running capture this takes the photo first, on a copy of the state, and completes
    // it at once: cue 0 with 0 photos becomes cue 1 with 1.
    return type === 'advance' && completeCapture(state.capturing ? state : { ...state, ...capture(state) })
  },

  finale: () => undefined,
}

const capture = ({ capturedCount }: RedCarpetState) => ({
  capturedCount: Math.min(capturedCount + 1, RED_CARPET_CUES.length),
  capturing: true,
})

/**
 * `capturedCount` has to be handed back, because after `advance` the raised count exists only in
 * that copy. With 2 photos the cue moves from 1 to 2; with 3 the view changes instead and the cue
 * stays 2, so it still points into the list.
 */
const completeCapture = ({ capturedCount, cueIndex }: RedCarpetState): Partial<RedCarpetState> => ({
  capturedCount,
  capturing: false,
  ...(capturedCount >= RED_CARPET_CUES.length ? { view: 'finale' } : { cueIndex: cueIndex + 1 }),
})
