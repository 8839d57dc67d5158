/*
 * Drives the reader's text in a browser page, scrolled and in pages, and checks that letters are
 * shown and places kept. Tests get their page and handles from openReaderText: change and prefer
 * alter what the reader is given, finger, mouse and keys act as a person would, and heard lists
 * the events the text has sent. Calling forget before an act leaves in heard just what follows
 * from it. A place is compared as a character within a block, through firstShown and isShown, so
 * it can be found again after the text was laid out anew.
 */
import type { Page } from 'playwright-core'
import { expect, it } from 'vitest'
import { countLayouts } from '../bench/count-layouts'
import { firstShown, isShown, openReaderText, translate, watchSlides } from './support/reader-text'

/**
 * Moves on by one page, or by 1000 pixels of scrolling. It doesn't wait for the text to come to
 * rest, so callers wrap it in settle, which also hands them the ratio of the new place.
 */
function readOn(page: Page, mode: string): Promise<void> {
  const textWindow = page.locator('.reader-text-window')
  return mode === 'paged' ? textWindow.press('ArrowRight') : textWindow.evaluate((element) => element.scrollBy(0, 1000))
}

/** Turns through a whole chapter and counts how often each character was to be seen whole. */
function countShown(page: Page) {
  // The function runs inside the page, so nothing from this module is in reach there and its
  // result has to be plain data. Doing the whole count in one call spares a round trip for each
  // page.
  return page.evaluate(() => {
    const textWindow = document.querySelector<HTMLElement>('.reader-text-window')
    const sheet = textWindow?.querySelector('.reader-sheet')
    if (!textWindow || !sheet) throw new Error('There is no text')
    // The frame stays put while the sheet moves beneath it. Letters are therefore measured once,
    // relative to the sheet's left edge, and those numbers hold for each later page.
    const frame = textWindow.getBoundingClientRect()
    const corner = sheet.getBoundingClientRect()
    const range = document.createRange()
    // Only a block's first child is measured, and only if it is a text node; other blocks add no
    // characters.
    const boxes = [...textWindow.querySelectorAll('.reader-typeset > *')].flatMap(({ firstChild: node }) => {
      if (!(node instanceof Text)) return []
      return Array.from({ length: node.length }, (_, index) => {
        range.setStart(node, index)
        range.setEnd(node, index + 1)
        const { left, top, right, bottom } = range.getBoundingClientRect()
        // Boxes of letters stand out of narrow lines, the letters themselves don't.
        const isWhole = top >= frame.top - 4 && bottom <= frame.bottom + 4
        return { text: node.data.charAt(index), left: left - corner.left, right: right - corner.left, isWhole }
      })
    })
    // Runs parallel to boxes: the same index means the same character.
    const times = boxes.map(() => 0)
    // NaN equals nothing, itself included, so the first comparison can't end the loop before a
    // page was counted.
    let place = Number.NaN
    for (let pages = 0; ; pages += 1) {
      // How far the sheet has moved to the left. With the frame at 0 and the sheet at -720, the
      // place is 720; a frame 360 wide then shows letters between 719 and 1081, a pixel of
      // tolerance included. Once a key press leaves this number as it was, the last page has been
      // counted, and pages equals the number of different places.
      const next = frame.left - sheet.getBoundingClientRect().left
      if (next === place)
        return {
          pages,
          characters: times.length,
          notOnce: boxes.filter(({ text }, index) => times[index] !== 1 && text.trim()),
        }
      place = next
      for (const [index, { left, right, isWhole }] of boxes.entries()) {
        if (isWhole && left >= place - 1 && right <= place + frame.width + 1) times[index] = (times[index] ?? 0) + 1
      }
      // The next round reads the position right after this synchronous call, so a turn must not be
      // animated. That is why the test stops motion before it counts.
      textWindow.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowRight' }))
    }
  })
}

it('shows every character of a long chapter once, at each text size and width', async () => {
  const { page, change, prefer, heard, settle, stopMotion } = await openReaderText({
    readingMode: 'paged',
    chapter: '2',
  })
  await stopMotion()
  for (const width of [360, 390, 440]) {
    await settle(() => page.setViewportSize({ width, height: 780 }))
    for (const fontSize of ['small', 'medium', 'large'] as const) {
      await settle(() => prefer({ fontSize }))
      // The count before has left the text at its end, and countShown begins wherever it finds the
      // text, so each round returns to the start first.
      await settle(() => change({ chapter: 1, ratio: 0, seek: width }))
      const { characters, notOnce } = await countShown(page)
      expect(notOnce, `${width} ${fontSize}`).toEqual([])
      // An empty list of faults would also come from a text that was hardly measured; this makes
      // sure there was a long chapter to count.
      expect(characters).toBeGreaterThan(20_000)
      // At its end, the text goes on to the next chapter.
      await expect.poll(async () => (await heard()).at(-1)).toMatchObject({ value: { chapterKey: 'ferry:3' } })
    }
  }
})

it('gives pages a width of their own, without which Safari breaks no text into them', async () => {
  const { page } = await openReaderText({ readingMode: 'paged' })
  const typeset = page.locator('.reader-typeset')
  expect(await typeset.evaluate((element) => getComputedStyle(element).columnWidth)).not.toBe('auto')
})

it('finds the same page again after it was opened with less room', async () => {
  const { page, change, settle } = await openReaderText({ readingMode: 'paged', chapter: '2' })
  await settle(() => change({ isChromeOpen: false, ratio: 0.4321, seek: 1 }))
  // Turning once gives a ratio that the reader itself has reported for a page, instead of the
  // arbitrary one asked for above.
  const { ratio } = await settle(() => readOn(page, 'paged'))
  const first = await firstShown(page)
  await settle(() => change({ isChromeOpen: true, ratio, seek: 2 }))
  // With the bars open the page holds less, so the character need only be somewhere on it. Once
  // they are closed again, it has to be the first one, as before.
  await expect.poll(() => isShown(page, first)).toBe(true)
  await change({ isChromeOpen: false })
  await expect.poll(() => firstShown(page)).toEqual(first)
})

it.each(['scroll', 'paged'])('keeps the first character in view when the text changes its size (%s)', async (mode) => {
  const { page, prefer, change, heard, forget } = await openReaderText({ readingMode: mode, chapter: '2' })
  // An array must match in length too, so this waits for a single progress event and then drops
  // it. Left in the list, it would satisfy the next wait before the text had moved.
  const settle = () =>
    expect
      .poll(heard)
      .toMatchObject([{ name: 'progress' }])
      .then(forget)
  await settle()
  await change({ ratio: 0.4321, seek: 1 })
  await settle()
  const first = await firstShown(page)
  // At each size the character must be in view, but not necessarily first. After medium, the last
  // of them, the text must begin with the very same character again, so small shifts may not add
  // up.
  for (const fontSize of ['large', 'small', 'medium'] as const) {
    await prefer({ fontSize })
    await settle()
    expect(await isShown(page, first), fontSize).toBe(true)
  }
  expect(await firstShown(page)).toEqual(first)
  for (const isChromeOpen of [true, false]) {
    await change({ isChromeOpen })
    // No event is awaited for this change, so a fixed pause gives the text time to move if it is
    // going to.
    await page.waitForTimeout(200)
    expect(await isShown(page, first)).toBe(true)
  }
  expect(await firstShown(page)).toEqual(first)
})

it.each(['scroll', 'paged'])('opens a translated chapter where its reader has left it (%s)', async (mode) => {
  const { page, change, settle, stopMotion } = await openReaderText({ readingMode: mode, chapter: '2' })
  await stopMotion()
  // Going by way of chapter 0 makes chapter 1 open afresh. The translation comes last, so it
  // changes the text after the place was set, and the place has to survive that.
  const open = async (ratio: number) => {
    await settle(() => change({ chapter: 0 }))
    await settle(() => change({ chapter: 1, ratio }))
    await settle(() => translate(page))
  }
  await open(0.4321)
  const { ratio } = await settle(() => readOn(page, mode))
  const first = await firstShown(page)
  await open(ratio)
  expect(await isShown(page, first)).toBe(true)
})

it.each(['scroll', 'paged'])(
  'keeps a paragraph in view that is translated after its reader has moved (%s)',
  async (mode) => {
    const { page, change, settle, stopMotion } = await openReaderText({ readingMode: mode, chapter: '2' })
    await stopMotion()
    // Safari doesn't keep a scrolled text in place by itself.
    await page.addStyleTag({ content: '.reader-text-window { overflow-anchor: none }' })
    await settle(() => change({ ratio: 0.4321, seek: 1 }))
    await settle(() => readOn(page, mode))
    // If no character is found, NaN makes the comparison below fail, whereas a number such as 0
    // might pass for a block.
    const readBlock = async () => (await firstShown(page))?.block ?? NaN
    const block = await readBlock()
    await settle(() => translate(page))
    // Its page may begin some lines before it.
    expect(Math.abs((await readBlock()) - block)).toBeLessThan(5)
  },
)

it('leads to the last words of a translated chapter, page by page', async () => {
  const { page, change, settle, stopMotion } = await openReaderText({ readingMode: 'paged', chapter: '2' })
  await stopMotion()
  await settle(() => change({ ratio: 0.97, seek: 1 }))
  await settle(() => translate(page))
  const last = await page.evaluate(() => {
    const blocks = [...document.querySelectorAll('.reader-typeset > *')]
    // Points at the last character that isn't white space: a last block of 'abc' and a line break
    // trims to a length of 3, which gives index 2.
    return { block: blocks.length - 1, index: (blocks.at(-1)?.textContent.trimEnd().length ?? 0) - 1, text: '' }
  })
  const textWindow = page.locator('.reader-text-window')
  // Stops at the first page that shows the character, since a turn from the last page would go on
  // to the next chapter. The limit of ten ends the loop if the words are never reached.
  for (let turns = 0; turns < 10 && !(await isShown(page, last)); turns += 1) await textWindow.press('ArrowRight')
  expect(await isShown(page, last)).toBe(true)
})

it.each(['0', '50'])(
  'slides the neighbouring chapter in after the last page and the first (view %s ms late)',
  async (delay) => {
    const { page, change, heard, forget, finger } = await openReaderText({ readingMode: 'paged', 'view-delay': delay })
    await forget()
    await change({ ratio: 1, seek: 1 })
    await expect.poll(heard).toHaveLength(1)
    // Kept to compare with the way back: sliding to the previous chapter must report this same
    // last page, not its first.
    const [lastPage] = await heard()
    const readSlide = await watchSlides(page)
    // The distance a chapter is expected to slide: the window's width and 36 more, so 426 for a
    // window 390 wide. It is positive on the way onward and negative on the way back.
    const stride = await page.evaluate(() => 36 + (document.querySelector('.reader-text-window')?.clientWidth ?? 0))

    await forget()
    await finger.swipe({ from: 300, to: 100 })
    const onward = [{ name: 'manual-turn' }, { name: 'boundary', value: 1 }, { name: 'progress', value: { page: 1 } }]
    await expect.poll(heard).toMatchObject(onward)
    expect(await firstShown(page)).toMatchObject({ block: 0, text: '第二章 漫长的候' })
    expect(await readSlide()).toEqual([stride, stride])

    await forget()
    await finger.swipe({ from: 100, to: 300 })
    const back = [{ name: 'manual-turn' }, { name: 'boundary', value: -1 }, lastPage]
    await expect.poll(heard).toMatchObject(back)
    expect(await readSlide()).toEqual([-stride, -stride])
  },
)

it('turns by a short fling, not by a slow drag, nor from the edge of the screen', async () => {
  const { heard, forget, finger } = await openReaderText({ readingMode: 'paged' })
  await forget()
  // Both drags cover 30 pixels, so speed alone tells them apart: 1 pixel per millisecond here, 0.1
  // in the next one. The slow one still reports page 2, but no manual turn.
  await finger.swipe({ from: 300, to: 270, ms: 30 })
  await expect.poll(heard).toMatchObject([{ name: 'manual-turn' }, { value: { page: 2 } }])
  await forget()
  await finger.swipe({ from: 300, to: 270, ms: 300 })
  await expect.poll(heard).toMatchObject([{ value: { page: 2 } }])
  await forget()
  // These drags are long enough to turn a page, but begin near the left and the right side.
  await finger.swipe({ from: 20, to: 300 })
  await finger.swipe({ from: 370, to: 100 })
  expect(await heard()).toEqual([])
})

it('lays nothing out while a page is dragged and turned', async () => {
  const { page, heard, forget, finger, change } = await openReaderText({ readingMode: 'paged', chapter: '2' })
  await change({ speech: { key: 'ferry:2', start: 0, end: 90, anchor: 0, follow: false } })
  // The mark must be in place before the first count, or laying it out would be put down to the
  // drag.
  await page.waitForSelector('.reader-speech-mark')
  await forget()
  const before = await countLayouts(page)
  await finger.swipe({ from: 300, to: 100 })
  await expect.poll(heard).toMatchObject([{ name: 'manual-turn' }, { value: { page: 2 } }])
  expect(await countLayouts(page)).toBe(before)
})

it('never moves the page while a selection grows, and turns none', async () => {
  const { page, heard, finger } = await openReaderText({ readingMode: 'paged', chapter: '2' })
  const first = await firstShown(page)
  await page.mouse.dblclick(200, 400)
  for (let step = 0; step < 40; step += 1) await page.keyboard.press('Shift+ArrowDown')
  // Makes sure that the selection did grow over many lines; otherwise an unmoved page would prove
  // nothing.
  expect(await page.evaluate(() => String(getSelection()).length)).toBeGreaterThan(400)
  expect(await firstShown(page)).toEqual(first)
  await finger.swipe({ from: 300, to: 100 })
  expect(await firstShown(page)).toEqual(first)
  const names = (await heard()).map(({ name }) => name)
  // Forty steps of growth send one event, not one for each step.
  expect(names.filter((name) => name === 'selection')).toHaveLength(1)
  expect(names).not.toContain('manual-turn')
})

it('finds its place while its page is still growing to its size', async () => {
  const { page, change, heard, forget } = await openReaderText({ readingMode: 'paged', chapter: '2' })
  const open = async (ratio: number) => {
    await forget()
    // The ratio also serves as the seek value, so each call differs in both from the one before.
    await change({ ratio, seek: ratio })
    await expect.poll(heard).toHaveLength(1)
    return firstShown(page)
  }
  const place = await open(0.9)
  await open(0.1)
  // A transform changes what getBoundingClientRect measures, but not the layout. The place is
  // sought while the two disagree, and must be right once the later rule has undone the scaling.
  await page.addStyleTag({ content: '.reader { transform: scale(0.97) }' })
  await open(0.9)
  await page.addStyleTag({ content: '.reader { transform: none }' })
  expect(await firstShown(page)).toEqual(place)
})

it.each(['scroll', 'paged'])('keeps the spoken sentence in view when asked to (%s)', async (mode) => {
  const { page, change, heard, forget } = await openReaderText({ readingMode: mode, chapter: '2' })
  await forget()
  const speech = { key: 'ferry:2', start: 5000, end: 5030, anchor: 5000, follow: false }
  // Tells three cases apart: undefined when no mark is drawn, false when it lies outside the
  // window, true when it is in view. In pages a mark may be level with the window and yet stand in
  // a column beside it, so its sides count as well.
  const isInView = () =>
    page.evaluate(() => {
      const frame = document.querySelector('.reader-text-window')?.getBoundingClientRect()
      const mark = document.querySelector('.reader-speech-mark')?.getBoundingClientRect()
      if (!frame || !mark) return undefined
      const isBeside = mark.left >= frame.right || mark.right <= frame.left
      return !isBeside && mark.top >= frame.top - 4 && mark.bottom <= frame.bottom + 4
    })
  await change({ speech })
  await expect.poll(isInView).toBe(false)
  expect(await heard()).toEqual([])
  // The same sentence, now to be followed: only this brings it into view, and the move is reported
  // once.
  await change({ speech: { ...speech, follow: true } })
  await expect.poll(isInView).toBe(true)
  await expect.poll(heard).toHaveLength(1)
  await change({ speech: { ...speech, key: 'ferry:1' } })
  await expect.poll(isInView).toBe(undefined)

  await forget()
  await change({ positionRequest: 3, bodyRenderRevision: 7 })
  await expect.poll(heard).toHaveLength(2)
  // Two requests went out in one change. Keyed by name, their answers may come in either order.
  const answers = Object.fromEntries((await heard()).map(({ name, value }) => [name, value]))
  expect(answers).toMatchObject({ 'listening-position': { requestId: 3 }, 'body-rendered': 7 })
})

it('turns pages by mouse, and selects scrolled text with it', async () => {
  const { page, heard, forget, prefer } = await openReaderText({ readingMode: 'paged', chapter: '2' })
  // One and the same drag, 200 pixels to the left and 80 down, turns a page in one mode and
  // selects text in the other.
  const drag = async () => {
    await forget()
    await page.mouse.move(300, 300)
    await page.mouse.down()
    await page.mouse.move(100, 380, { steps: 12 })
    await page.mouse.up()
  }
  await drag()
  await expect.poll(heard).toMatchObject([{ name: 'manual-turn' }, { value: { page: 2 } }])
  await forget()
  await prefer({ readingMode: 'scroll' })
  // The change of mode sends an event of its own. It has to arrive before drag empties the list,
  // or it would turn up among the events of the drag.
  await expect.poll(heard).toHaveLength(1)
  await drag()
  await expect.poll(heard).toEqual([{ name: 'selection', value: true }])
})
