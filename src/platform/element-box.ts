import { appFrame } from './frame'

export interface Box {
  left: number
  top: number
  width: number
  height: number
}

/** The box of the first match in a component, its own root included, measured from the corner of the app's frame. */
export async function measureElement(root: Element, selector: string): Promise<Box | null> {
  const element = root.matches(selector) ? root : root.querySelector(selector)
  if (!element) return null
  const { left, top, width, height } = element.getBoundingClientRect()
  const frame = appFrame()?.getBoundingClientRect()
  return { left: left - (frame?.left ?? 0), top: top - (frame?.top ?? 0), width, height }
}
