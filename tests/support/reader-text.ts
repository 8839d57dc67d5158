import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import type { ReaderState } from '../../dev/reader/reader-probe'
import type { ReaderPrefs } from '../../src/features/consume/reader/reader-prefs'
import type { ReaderPosition } from '../../src/features/consume/reader/reader-text-records'
import { developmentOrigin, openApp } from './app'
import { createFinger } from './finger'

/** The reader's text alone, on a page that gives it no more than the app does. */
export async function openReaderText(query: Record<string, string> = {}) {
  const origin = developmentOrigin()
  const { page } = await openApp({ origin, file: 'dev/reader/index.html', pose: query })
  await page.waitForFunction(() => window.readerProbe?.events.some(({ name }) => name === 'progress'))
  // A page that is just opening takes no touches.
  await page.waitForSelector('.page-stack:not(.is-changing)')
  const heard = () => page.evaluate(() => window.readerProbe.events.map(({ name, value }) => ({ name, value })))
  const forget = () => page.evaluate(() => void window.readerProbe.events.splice(0))
  /** Does what makes the text tell its place once, and waits for that: on a busy machine it comes late. */
  const settle = async (act: () => Promise<unknown>): Promise<ReaderPosition> => {
    await forget()
    await act()
    await expect.poll(async () => (await heard()).at(-1)).toMatchObject({ name: 'progress' })
    return (await heard()).at(-1)?.value as ReaderPosition
  }
  return {
    page,
    finger: await createFinger(page),
    /** What the page has heard from the text since it last forgot. */
    heard,
    forget,
    settle,
    stopMotion: () => settle(() => page.emulateMedia({ reducedMotion: 'reduce' })),
    change: (changes: Partial<ReaderState>) =>
      page.evaluate((changed) => void Object.assign(window.readerProbe.state, changed), changes),
    prefer: (changes: Partial<ReaderPrefs>) =>
      page.evaluate((changed) => void Object.assign(window.readerProbe.state.prefs, changed), changes),
  }
}

export interface ShownCharacter {
  block: number
  index: number
  text: string
}

/** The first character that a reader sees whole, found by looking at every one. */
export function firstShown(page: Page): Promise<ShownCharacter | undefined> {
  return page.evaluate(() => {
    const window_ = document.querySelector('.reader-text-window')
    if (!window_) return undefined
    const frame = window_.getBoundingClientRect()
    const range = document.createRange()
    for (const [block, element] of [...document.querySelectorAll('.reader-typeset > *')].entries()) {
      const box = element.getBoundingClientRect()
      const node = document.createTreeWalker(element, NodeFilter.SHOW_TEXT).nextNode()
      if (!(node instanceof Text) || box.right < frame.left || box.bottom < frame.top) continue
      for (let index = 0; index < node.length; index += 1) {
        range.setStart(node, index)
        range.setEnd(node, index + 1)
        const { left, top } = range.getBoundingClientRect()
        if (left >= frame.left - 1 && top >= frame.top - 4)
          return { block, index, text: node.data.slice(index, index + 8) }
      }
    }
    return undefined
  })
}

/** Whether a character is to be seen whole. */
export function isShown(page: Page, character: ShownCharacter | undefined): Promise<boolean> {
  return page.evaluate((wanted) => {
    const frame = document.querySelector('.reader-text-window')?.getBoundingClientRect()
    const block = document.querySelectorAll('.reader-typeset > *')[wanted?.block ?? -1]
    const node = block && document.createTreeWalker(block, NodeFilter.SHOW_TEXT).nextNode()
    if (!frame || !node || !wanted) return false
    const range = document.createRange()
    range.setStart(node, wanted.index)
    range.setEnd(node, wanted.index + 1)
    const { left, top, right, bottom } = range.getBoundingClientRect()
    return left >= frame.left - 1 && right <= frame.right + 1 && top >= frame.top - 4 && bottom <= frame.bottom + 4
  }, character)
}

/** Does as a browser that translates the page: it takes each text out, and puts a longer one there in elements of its own. */
export function translate(page: Page): Promise<void> {
  return page.evaluate(() => {
    for (const block of document.querySelectorAll('.reader-typeset > *')) {
      const { firstChild: text } = block
      if (!(text instanceof Text)) continue
      const [outer, inner] = [document.createElement('font'), document.createElement('font')]
      outer.append(inner)
      inner.textContent = 'word '.repeat(text.length / 2)
      text.replaceWith(outer)
    }
  })
}

/**
 * From now on notes how far the old chapter and the new one move as they change places: positive to the left. Gives what
 * reads the last of these, and forgets it.
 */
export async function watchSlides(page: Page): Promise<() => Promise<number[]>> {
  const slides = await page.evaluateHandle(() => {
    const noted: number[][] = []
    const wayOf = (sheet: Element): number => {
      const frames = (sheet.getAnimations()[0]?.effect as KeyframeEffect | undefined)?.getKeyframes() ?? []
      const [from = 0, to = 0] = frames.map(({ transform }) => new DOMMatrix(String(transform)).e)
      return Math.round(from - to)
    }
    new MutationObserver(() => {
      const sheets = [...document.querySelectorAll('.reader-outgoing-page, .reader-outgoing-page ~ .reader-sheet')]
      if (sheets.length > 0) noted.push(sheets.map(wayOf))
    }).observe(document.body, { subtree: true, childList: true, attributes: true, attributeFilter: ['class'] })
    return noted
  })
  return () => slides.evaluate((noted) => noted.splice(0).at(-1) ?? [])
}
