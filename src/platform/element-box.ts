import { appFrame } from './frame'

export interface Box {
  left: number
  top: number
  width: number
  height: number
}

/**
 * The box of the first match in a component, its own root included, measured from the corner of its page: a page that is
 * still coming in has its elements where they will be.
 */
export async function measureElement(root: Element, selector: string): Promise<Box | null> {
  const element = root.matches(selector) ? root : root.querySelector(selector)
  if (!element) return null
  const { left, top, width, height } = element.getBoundingClientRect()
  const page = (element.closest('[data-page]') ?? appFrame())?.getBoundingClientRect()
  return { left: left - (page?.left ?? 0), top: top - (page?.top ?? 0), width, height }
}

/** The same for something that stands elsewhere in the page of an element. */
export async function measureInPage(inner: Element, selector: string): Promise<Box | null> {
  const page = inner.closest('[data-page]') ?? appFrame()
  return page && measureElement(page, selector)
}
