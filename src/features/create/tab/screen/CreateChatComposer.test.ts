/*
 * Mounts the composer and checks what it emits, or which operations it calls. The tests play the
 * parent: an emitted draft goes back in only when a test passes it on with `setProps`. `write`
 * mounts the composer for text alone, while `speak` adds a recording in voice mode and notes each
 * called operation by name, in order.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import CreateChatComposer from './CreateChatComposer.vue'

const write = (draft: string, inputLocked = false, sendLocked = false) =>
  mount(CreateChatComposer, { props: { composer: { draft, draftRevision: 7, inputLocked, sendLocked }, sendLocked } })

// Each case gives the arguments of `write`, extra settings of the key and the expected `send`
// events, where `undefined` means that none was emitted. The 7 is the `draftRevision` from
// `write`, which goes out with the text.
it.each<[string, Parameters<typeof write>, KeyboardEventInit, unknown]>([
  ['without the spaces around it', [' 外婆 '], {}, [['外婆', 7]]],
  ['not when it says nothing', ['  '], {}, undefined],
  ['not while an input method offers words', ['wai'], { isComposing: true }, undefined],
  ['not while a reply is written', ['外婆', true], {}, undefined],
  ['not before the talk is there', ['外婆', false, true], {}, undefined],
])('sends a text with Enter: %s', async (_case, written, key, sent) => {
  const composer = write(...written)
  await composer.get('textarea').trigger('keydown', { key: 'Enter', ...key })
  expect(composer.emitted('send')).toEqual(sent)
})

it('lets a word be finished that is being formed while a sent text leaves the field', async () => {
  const composer = write('伞骨。')
  const field = composer.get('textarea')
  // The record is replaced as a whole, so the revision and the locks are copied over.
  const setDraft = (draft: string) => composer.setProps({ composer: { ...composer.props('composer'), draft } })
  const type = async (written: string) => {
    await field.setValue(written)
    await setDraft(String(composer.emitted('update:draft')?.at(-1)))
  }
  await field.trigger('compositionstart')
  await type('伞骨。ta')
  // The sent 伞骨。 has left the draft, but the field must keep it until `compositionend`: writing to
  // the field now would break off the word being formed.
  await setDraft('ta')
  expect(field.element.value).toBe('伞骨。ta')
  await type('伞骨。ta shuo')
  await type('伞骨。他说')
  // The field still reads 伞骨。他说 here, but the draft is already without the sent part, so that part
  // can't go out twice.
  expect(composer.props('composer').draft).toBe('他说')
  await field.trigger('compositionend')
  expect(field.element.value).toBe('他说')
})

it('takes no words while it is locked, and keeps the focus', async () => {
  const composer = write('', true)
  // `setValue` writes to the element in spite of `readonly`, so the component itself has to drop
  // the input.
  await composer.get('textarea').setValue('外')
  expect(composer.emitted('update:draft')).toBeUndefined()
  expect(composer.get('textarea').attributes()).toMatchObject({ readonly: '', 'aria-disabled': 'true' })
  // A disabled field would lose the focus, so the lock is told by the two attributes above
  // instead.
  expect(composer.get('textarea').attributes('disabled')).toBeUndefined()
})

const speaking = {
  inputMode: 'voice',
  isRecording: false,
  elapsedSeconds: 75,
  waveform: [0.5],
  limitReached: false,
  countdownSeconds: 0,
  countdownVisible: false,
} as const

function speak(isRecording: boolean, inputLocked = false, sendLocked = false) {
  const done: string[] = []
  const note = (name: string) => () => void done.push(name)
  const composer = mount(CreateChatComposer, {
    props: {
      composer: { draft: '', draftRevision: 0, calls: 0, inputLocked, sendLocked },
      sendLocked,
      recording: { ...speaking, isRecording },
      operations: {
        toggleInputMode: note('toggleInputMode'),
        voiceStart: note('voiceStart'),
        voiceEnd: note('voiceEnd'),
        voiceCancel: note('voiceCancel'),
      },
    },
  })
  return { composer, done }
}

type Lock = 'inputLocked' | 'sendLocked'

it.each<[Lock | undefined, boolean, string[]]>([
  [undefined, false, ['voiceStart']],
  ['sendLocked', false, []],
  // A recording can be sent or dropped while something else is under way.
  ['sendLocked', true, ['voiceCancel', 'voiceEnd']],
  ['inputLocked', true, ['voiceCancel']],
])('lets one speak as far as the talk allows: %s, recording: %s', async (lock, isRecording, expected) => {
  // The `inputLocked` case runs with both locks set, as `sendLocked` is set for either of them.
  const { composer, done } = speak(isRecording, lock === 'inputLocked', lock !== undefined)
  // The buttons are clicked in the order of the page, so cancel comes before end in the expected
  // list. `trigger` does nothing on a disabled button.
  for (const button of composer.findAll('.recording-controls button')) await button.trigger('click')
  expect(done).toEqual(expected)
})

it('lets somebody who speaks go on by speaking', async () => {
  const { composer, done } = speak(false)
  // `calls` grows from 0 to 1, which starts a recording here because the input mode is voice.
  await composer.setProps({ composer: { ...composer.props('composer'), calls: 1 } })
  expect(done).toEqual(['voiceStart'])
})
