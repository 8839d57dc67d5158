import type { Component } from 'vue'

type Properties = Record<string, unknown>

/** A screen, and what it is given in each of its states. */
export interface ScreenSample {
  component: Component
  states: Record<string, Properties>
  /** What an intent changes, as the wizard's page would. */
  react?: Record<string, (...payload: never[]) => Properties | undefined>
}
