import { shallowReactive } from 'vue'
import type { Overlay } from './screen-choice'

/** What lies over the assets, or stands in their place. */
export interface FlowSheets {
  overlay: Overlay
  isFormOpen: boolean
  /** The sheet of a person that was put aside while the person is drawn anew. */
  isPersonHidden: boolean
  /** A candidate is drawn anew, and its sheet was closed meanwhile. */
  isCandidateInBackground: boolean
  /** Grows with every asset that the server has taken. */
  confirmations: number
}

const NOTHING = { overlay: '', isFormOpen: false, isPersonHidden: false, isCandidateInBackground: false } as const

export const createFlowSheets = (): FlowSheets => shallowReactive({ ...NOTHING, confirmations: 0 })
export const closeSheets = (sheets: FlowSheets): void => void Object.assign(sheets, NOTHING)
