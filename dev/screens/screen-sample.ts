import type { Component } from 'vue'
import type { RootTabId } from '@/lib/routes/root-tabs'

/** What a screen can be given, its listeners left out. */
type PropertiesOf<Screen> = Screen extends new () => { $props: infer Given }
  ? Omit<Given, `on${string}`>
  : Record<string, unknown>

export interface ScreenSample {
  /** Whose ground it stands on. */
  route: string
  /** How its page sets up the shell, where it isn't as usual. */
  shell?: {
    tab?: RootTabId
    showTab?: boolean
    darkTab?: boolean
    bodyMode?: 'reserved' | 'overlay'
    insetTop?: 'chrome' | 'immersive'
    style?: Record<string, string>
  }
  /** By name: "loading", "failed", "empty" and all its other states. */
  states: Record<string, Record<string, unknown>>
  load: () => Promise<{ default: Component }>
}

/** A screen with what it is given in each of its states. The types hold the properties to those that it has. */
export const sampleOf = <Screen extends Component>(
  load: () => Promise<{ default: Screen }>,
  sample: Omit<ScreenSample, 'load' | 'states'> & { states: Record<string, PropertiesOf<Screen>> },
): ScreenSample => ({ ...sample, load })
