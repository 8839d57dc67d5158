/*
 * Mounts a page stack whose page can show two confirm dialogs and a text popup, and checks where
 * the focus goes, who hears the keys and what the popup keeps and sends. The tests steer the page
 * through shared refs: open names the overlays, popup overrides props, text is what the owner has
 * kept and heard collects what was sent. Updates need real time, so show and press wait for them
 * before anything is checked.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { defineComponent, h, ref } from 'vue'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { PageStack, relaunchPage, startPageHost } from '@/platform/page-host'
import KeyboardInputPopup from './KeyboardInputPopup.vue'
import MobileConfirmDialog from './MobileConfirmDialog.vue'

type Overlay = 'dialog' | 'notice' | 'popup'

const open = ref<Overlay[]>([])
const text = ref('')
const heard = ref<unknown[]>([])
const popup = ref({})
/**
 * Takes out just this overlay, so closing one leaves the others open.
 */
const close = (overlay: Overlay) => () => (open.value = open.value.filter((one) => one !== overlay))

/** A page whose owner keeps the first ten characters of what is typed. */
const Page = defineComponent(() => () => [
  h('button', { id: 'opener' }, '删除'),
  open.value.includes('dialog') &&
    h(MobileConfirmDialog, { title: '删除？', message: '无法恢复', onCancel: close('dialog') }),
  open.value.includes('notice') &&
    h(MobileConfirmDialog, { title: '已删除', message: '', confirmOnly: true, onCancel: close('notice') }),
  h(KeyboardInputPopup, {
    visible: open.value.includes('popup'),
    modelValue: text.value,
    'onUpdate:modelValue': (typed: string) => (text.value = Array.from(typed).slice(0, 10).join('')),
    onSend: (sent: string) => heard.value.push(sent),
    onClose: close('popup'),
    ...popup.value,
  }),
])

let stack: VueWrapper

beforeEach(async () => {
  // Whatever page is asked for, it is this one.
  startPageHost({ pages: () => () => Promise.resolve({ default: Page }), hooks: {} })
  // Only elements in the document can take the focus, so the stack is attached to the body.
  stack = mount(PageStack, { attachTo: document.body })
  await relaunchPage('/pages/consume/player')
})
afterEach(() => {
  // Unmounted first, so emptying the refs doesn't redraw the page. They outlive a test and would
  // leak into the next.
  stack.unmount()
  open.value = []
  heard.value = []
  text.value = ''
  popup.value = {}
})

/**
 * A real wait of 10 ms, which also lets short timers run and not just the updates of Vue.
 */
const nextDrawing = () => new Promise((resolve) => setTimeout(resolve, 10))
const focusedText = () => document.activeElement?.textContent?.trim()

async function show(...overlays: Overlay[]): Promise<void> {
  // The list is replaced as a whole: show() without names closes everything.
  open.value = overlays
  await nextDrawing()
}

async function press(key: string): Promise<void> {
  // Sent from the focused element and bubbling, as a browser does it, so the focus has a part in
  // who hears the key.
  document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  await nextDrawing()
}

it('offers the harmless answer first, and gives the focus back', async () => {
  // The opener must have the focus beforehand, or there would be nothing to give back.
  stack.get<HTMLElement>('#opener').element.focus()
  await show('dialog')
  expect(focusedText()).toBe('取消')
  await press('Escape')
  expect(open.value).toEqual([])
  expect(focusedText()).toBe('删除')
})

it('lets only the newest of two dialogs hear the keys', async () => {
  await show('dialog')
  await show('dialog', 'notice')
  await press('Tab')
  expect(focusedText()).toBe('确认')
  await press('Escape')
  // Escape changes nothing here: the notice can only be confirmed, and the dialog below must not
  // hear the key.
  expect(open.value).toEqual(['dialog', 'notice'])
  // Without the notice the dialog is the newest again and has to hear Escape.
  await show('dialog')
  await press('Escape')
  expect(open.value).toEqual([])
})

it('closes the text field and not the dialog below it', async () => {
  await show('dialog')
  await show('dialog', 'popup')
  expect(document.activeElement?.tagName).toBe('TEXTAREA')
  await press('Escape')
  expect(open.value).toEqual(['dialog'])
})

it('shows no more than its owner has kept', async () => {
  popup.value = { countCodePoints: true, maxlength: 10 }
  await show('popup')
  const field = stack.get('textarea')
  // Each of these emoji takes two UTF-16 units, so ten have a length of 20 and must still count as
  // 10.
  await field.setValue('🌧'.repeat(10))
  expect(stack.text()).toContain('10/10')
  // The owner cuts eleven to the ten it already has. Its text doesn't change, so no new prop would
  // correct the field.
  await field.setValue('🌧'.repeat(11))
  await nextDrawing()
  expect(field.element.value).toBe('🌧'.repeat(10))
})

it.each([
  [{}, ' 好看 ', ['好看']],
  [{}, '  ', []],
  [{ allowEmpty: true }, '  ', ['']],
  [{ busy: true }, '好看', []],
])('with %o sends %o as %o', async (options, typed, sent) => {
  popup.value = options
  text.value = typed
  await show('popup')
  await stack.get('form').trigger('submit')
  // Spaces around the text are cut off. What is then empty goes out only with allowEmpty, and a
  // busy popup sends nothing.
  expect(heard.value).toEqual(sent)
})

it('keeps the keyboard open while its button is tapped', async () => {
  await show('popup')
  // A browser moves the focus on mousedown unless that is prevented, and the keyboard closes when
  // the field loses it.
  const tap = new MouseEvent('mousedown', { bubbles: true, cancelable: true })
  stack.get('[type=submit]').element.dispatchEvent(tap)
  expect(tap.defaultPrevented).toBe(true)
})

it('ends a word that is still being formed when a button is tapped', async () => {
  await show('popup')
  const field = stack.get('textarea')
  field.element.value = 'yu'
  // Marked as composing, so the letters are not yet taken over as text; the tap has to do that.
  field.element.dispatchEvent(new InputEvent('input', { isComposing: true }))
  await stack.get('[type=submit]').trigger('mousedown')
  expect(text.value).toBe('yu')
})

it('keeps the end of a full text when a button is tapped while a word is being put into the middle', async () => {
  text.value = '一二三四五六七八九十'
  popup.value = { countCodePoints: true, maxlength: 10 }
  await show('popup')
  const field = stack.get('textarea')
  field.element.value = '一yu二三四五六七八九十'
  // The caret stands behind 一yu. The text now has 12 characters, two too many: taking out the two
  // before the caret gives back the old ten, while a cut at the end would lose 九十.
  field.element.setSelectionRange(3, 3)
  field.element.dispatchEvent(new InputEvent('input', { isComposing: true }))
  await stack.get('[type=submit]').trigger('mousedown')
  expect(text.value).toBe('一二三四五六七八九十')
})

it('dims what would send nothing, also while the first word is still being formed', async () => {
  open.value = ['popup']
  await nextDrawing()
  const isDimmed = () => stack.get('[role=dialog] [type=submit]').classes().includes('popup__send--idle')
  const field = stack.get('textarea')
  // The first entry is the popup while still empty.
  const seen = [isDimmed()]
  const type = async (typed: string, isComposing: boolean) => {
    field.element.value = typed
    field.element.dispatchEvent(new InputEvent('input', { isComposing }))
    await nextDrawing()
    seen.push(isDimmed())
  }
  await type('yu', true)
  await type('雨', false)
  await type(' ', false)
  // Empty and a lone space would send nothing; unfinished letters already count as something to
  // send.
  expect(seen).toEqual([true, false, false, true])
})

it('leaves a word alone that is still being formed, and keeps it when it is done', async () => {
  await show('popup')
  const field = stack.get('textarea')
  const seen: string[] = []
  // Safari takes the letters out and puts the word in before it says that the word is done.
  for (const written of ['y', 'yu', '', '雨']) {
    field.element.value = written
    field.element.dispatchEvent(new InputEvent('input', { isComposing: true }))
    await nextDrawing()
    // What the field shows, then what the owner has.
    seen.push(`${field.element.value}|${text.value}`)
  }
  await field.trigger('compositionend')
  seen.push(`${field.element.value}|${text.value}`)
  // The owner hears of the word only at compositionend. Writing its empty text back before that
  // would wipe out the letters.
  expect(seen).toEqual(['y|', 'yu|', '|', '雨|', '雨|雨'])
})

it('forgets letters that never became a word once it is closed', async () => {
  await show('popup')
  const field = stack.get('textarea')
  field.element.value = 'yu'
  field.element.dispatchEvent(new InputEvent('input', { isComposing: true }))
  // Closes the popup while yu is still being formed, so the owner has never got it.
  await show()
  await show('popup')
  expect(stack.get('textarea').element.value).toBe('')
  expect(stack.get('[role=dialog] [type=submit]').classes()).toContain('popup__send--idle')
})
