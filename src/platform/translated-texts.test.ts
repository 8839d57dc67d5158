/*
 * Walks a small Vue page through 40 random steps per seed, in which a posed translator swaps texts
 * for font elements or puts them back while the app changes its note and rows. After each step the
 * page must read the same as a fresh mount of the same render that no translator has touched. The
 * translator copies the words unchanged, so a difference means that a text was lost, doubled or
 * left old.
 */
import { mount } from '@vue/test-utils'
import { expect, it, onTestFinished } from 'vitest'
import { defineComponent, h, nextTick, ref, Text } from 'vue'
import { createChance, seedsOr } from '../../tests/support/chance'
import { keepTranslatedTexts } from './translated-texts'

interface Row {
  id: number
  words: string
  isBold: boolean
}

const WORDS = ['发送讲述', '录音讲述', '取消', '重试', '']

/** Texts beside elements, within fragments, and alone: Vue changes each in a way of its own. */
const Page = defineComponent({
  props: { rows: { type: Array<Row>, required: true }, note: { type: String, required: true } },
  setup: (props) => () => [
    props.note && h(Text, props.note),
    ...props.rows.map(({ id, words, isBold }) => {
      const text = h(Text, words)
      // Rows with an even id are fragments without a key, so Vue may reuse their texts for another
      // row; odd ones keep their key.
      return id % 2 ? h('p', { key: id }, [h('i'), text, isBold ? h('b', words) : null]) : [h('i'), text]
    }),
    h('button', props.note),
  ],
})

function textsOf(root: Node): Text[] {
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_TEXT)
  const texts: Text[] = []
  while (walker.nextNode()) texts.push(walker.currentNode as Text)
  return texts
}

/** Keeps the texts that it takes out, as translators do, and puts the very same back. */
function poseTranslator(root: Element) {
  const originals = new Map<Element, Text>()
  return {
    translate(isInsertedFirst: boolean): void {
      for (const text of textsOf(root)) {
        // Passes over texts that are wrapped already and the emptied ones that keepTranslatedTexts
        // puts before a font.
        if (!text.data.trim() || text.parentElement?.closest('font')) continue
        const font = document.createElement('font')
        font.innerHTML = `<font>${text.data}</font>`
        originals.set(font, text)
        // With the font put in first, the removal is recorded with it as previous sibling; after
        // replaceWith it stands in the text's old place.
        if (isInsertedFirst) text.before(font)
        if (isInsertedFirst) text.remove()
        else text.replaceWith(font)
      }
    },
    showOriginal(): void {
      for (const [font, text] of originals) if (font.isConnected) font.replaceWith(text)
      originals.clear()
    },
  }
}

it.each(seedsOr([1, 2, 3, 4, 5, 6, 7, 8]))(
  'shows what the app says in a page that is translated (%i)',
  async (seed) => {
    const chance = createChance(seed)
    const pick = (): string => chance.pick(WORDS) ?? ''
    const createRow = (id: number): Row => ({ id, words: pick(), isBold: chance.isIn(0.5) })
    const rows = ref([1, 2, 3, 4].map(createRow))
    const note = ref('讲述')
    const render = () => h('main', [h(Page, { rows: rows.value, note: note.value })])
    const page = mount(render, { attachTo: document.body })
    const translator = poseTranslator(page.element)
    onTestFinished(keepTranslatedTexts())
    for (let step = 0; step < 40; step++) {
      if (chance.isIn(0.6)) translator.translate(chance.isIn(0.5))
      else if (chance.isIn(0.3)) translator.showOriginal()
      await nextTick()
      if (chance.isIn(0.5)) note.value = pick()
      if (chance.isIn(0.5)) rows.value = rows.value.map((row) => (chance.isIn(0.4) ? createRow(row.id) : row))
      if (chance.isIn(0.3)) rows.value = [...rows.value].reverse()
      if (chance.isIn(0.3)) rows.value = rows.value.filter(() => chance.isIn(0.7))
      // New ids run from 10 to 49 and can't meet the first four, so keys stay unique.
      if (chance.isIn(0.3)) rows.value = [...rows.value, createRow(10 + step)]
      // One turn for Vue to render, one more for the observer to answer what Vue wrote.
      await nextTick()
      await nextTick()
      expect(page.element.textContent, `step ${step}`).toBe(mount(render).element.textContent)
    }
  },
)
