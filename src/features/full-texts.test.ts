/*
 * Runs the same two checks on five text fields: composing a word in the middle of a full text, and
 * dictating past the limit. Four fields read and write the shared text ref, so a test sets it
 * before openField() mounts the page; the feedback form isn't tied to it. After each test the page
 * is unmounted and the toast hidden, so that neither reaches the next test.
 */
import { mount, type VueWrapper } from '@vue/test-utils'
import { h, shallowRef, type VNode } from 'vue'
import { afterEach, expect, it } from 'vitest'
import { tellOfCutTexts } from '@/platform/cut-text'
import { messages } from '@/platform/messages/message-state'
import { PageStack, relaunchPage, startPageHost } from '@/platform/page-host'
import DanmakuField from './consume/danmaku/DanmakuField.vue'
import DominateForm from './launch/room/screens/creator/DominateForm.vue'
import LimitedText from './me/library-v1/form/LimitedText.vue'
import ShareTitleEditor from './share/ShareTitleEditor.vue'
import FeedbackForm from './support/help/FeedbackForm.vue'

const text = shallowRef('')
const take = (typed: string): void => void (text.value = typed)

/**
 * Only LimitedText is handed its limit. The other four numbers repeat what the component itself
 * allows and have to change along with it.
 */
const FIELDS: Record<string, { limit: number; draw: () => VNode }> = {
  'a danmaku': { limit: 40, draw: () => h(DanmakuField, { text: text.value, placeholder: '', onType: take }) },
  'words over a whole film': {
    limit: 60,
    draw: () => h(DominateForm, { sending: false, draft: text.value, 'onUpdate:draft': take }),
  },
  'the name of an asset': {
    limit: 12,
    draw: () => h(LimitedText, { label: '', placeholder: '', limit: 12, text: text.value, onChange: take }),
  },
  'the title of something shared': {
    limit: 30,
    draw: () => h(ShareTitleEditor, { visible: true, busy: false, draft: text.value, onType: take }),
  },
  feedback: { limit: 500, draw: () => h(FeedbackForm, { picker: { chooseUploadImage: () => undefined } }) },
}

tellOfCutTexts()
let stack: VueWrapper
afterEach(() => {
  stack.unmount()
  messages.hideToast()
})

async function openField(draw: () => VNode) {
  // The same loader answers whatever page is asked for, so the path given to relaunchPage()
  // doesn't decide what is drawn.
  startPageHost({ pages: () => () => Promise.resolve({ default: draw }), hooks: {} })
  stack = mount(PageStack, { attachTo: document.body })
  await relaunchPage('/pages/consume/player')
  return stack.get<HTMLTextAreaElement>('textarea, input[type=text], input:not([type])')
}

/** What stands in the field, with "|" for its caret. */
const shown = ({ value, selectionEnd }: HTMLTextAreaElement): string =>
  `${value.slice(0, selectionEnd)}|${value.slice(selectionEnd)}`
/**
 * Vue redraws in microtasks, which are done before a timer fires, so the field is read after its
 * redraw.
 */
const nextDrawing = () => new Promise((resolve) => setTimeout(resolve, 10))

it.each(Object.entries(FIELDS))(
  'keeps the end of %s when a word is put into the middle',
  async (_name, { limit, draw }) => {
    // With a limit of 12 this gives 10 characters, and 🌧 and 好 fill it to 12. In UTF-16 units the
    // text is already 13 long, so a field that counts units would cut it.
    const end = '完'.repeat(limit - 2)
    text.value = `🌧好${end}`
    const field = await openField(draw)
    const compose = async (typed: string) => {
      field.element.value = `🌧${typed}好${end}`
      // 🌧 takes two units, so the caret stands at 5 after "hen".
      field.element.setSelectionRange(2 + typed.length, 2 + typed.length)
      // While a word is being composed the text may exceed the limit; cutting it here would
      // disturb the input method.
      field.element.dispatchEvent(new InputEvent('input', { isComposing: true }))
      await nextDrawing()
      return shown(field.element)
    }
    await field.setValue(text.value)
    await field.trigger('compositionstart')
    expect(await compose('hen')).toBe(`🌧hen|好${end}`)
    expect(await compose('很')).toBe(`🌧很|好${end}`)
    // Now the limit applies: the inserted word goes, and the end of the text stays.
    await field.trigger('compositionend')
    await nextDrawing()
    expect(shown(field.element)).toBe(`🌧|好${end}`)
  },
)

it.each(Object.entries(FIELDS))(
  'says how long %s may be when more is dictated, and nothing of a single letter',
  async (_name, { limit, draw }) => {
    text.value = '一'
    const { element } = await openField(draw)
    const add = async (data: string) => {
      // A dispatched event doesn't edit the field, so the value is changed by hand between the two
      // events, in the order a browser uses.
      element.dispatchEvent(new InputEvent('beforeinput', { data, bubbles: true }))
      element.value += data
      element.dispatchEvent(new InputEvent('input', { data, bubbles: true }))
      await nextDrawing()
      return messages.state.toasts.map((toast) => toast.text)
    }
    // Fills the field to its limit without an event, so that only the additions are noticed.
    element.value = '好'.repeat(limit)
    expect(await add('很')).toEqual([])
    expect(await add('很好')).toEqual([`最多 ${limit} 个字，多出来的没有写进去`])
    expect(element.value).toBe('好'.repeat(limit))
  },
)
