import type { ScreenSample } from './screen-sample'

const files = import.meta.glob<{ default: Record<string, ScreenSample> }>('./samples/*.ts', { eager: true })

/** By the names of their components. A new screen is added to the file of its feature. */
export const SCREENS: Record<string, ScreenSample> = Object.assign(
  {},
  ...Object.values(files).map((file) => file.default),
)
