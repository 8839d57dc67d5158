/*
 * Checks how the comments sheet deals with a submit that takes its time. The shell is replaced by
 * a stub, so the tests send through its events and read the outcome from its props. Each submit
 * stays open until the test answers it, which allows closing the sheet or sending again in
 * between.
 */
import { flushPromises, mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { defineComponent } from 'vue'
import PremiereCommentsSheet from './PremiereCommentsSheet.vue'

/**
 * Declares just the props and events that the tests use; props that aren't declared wouldn't be
 * found by shell.props.
 */
const Shell = defineComponent({
  props: { rows: Array, sending: Boolean, errorMessage: String, resetRevision: Number },
  emits: ['send', 'close'],
  template: '<i />',
})

type Outcome = { ok: true } | { ok: false; kind?: string }

function open() {
  // One entry for each submit that was let through, so the length tells how many there were.
  const answers: ((outcome: Outcome | Error) => void)[] = []
  const wanted: (() => boolean)[] = []
  const sheet = mount(PremiereCommentsSheet, {
    props: {
      visible: true,
      draft: '',
      active: true,
      rows: ['早', '晚'].map((body) => ({ id: body, authorLabel: '小雨', body, createdAt: '' })),
      // Keeps the sheet's own question whether the outcome is still wanted, and leaves the promise
      // pending. An Error given as the answer rejects it, anything else resolves it.
      submit: (_text, isWanted) => {
        wanted.push(isWanted)
        return new Promise((resolve, reject) => {
          answers.push((outcome) => (outcome instanceof Error ? reject(outcome) : resolve(outcome)))
        })
      },
    },
    global: { stubs: { CommentsSheetShell: Shell } },
  })
  const shell = sheet.getComponent(Shell)
  return {
    sheet,
    shell,
    wanted,
    send: () => shell.vm.$emit('send', '好看'),
    // Settles the latest submit and returns what the shell is told then: sending, the error
    // message and the reset revision.
    async answer(outcome: Outcome | Error) {
      answers.at(-1)?.(outcome)
      await flushPromises()
      return [shell.props('sending'), shell.props('errorMessage'), shell.props('resetRevision')]
    },
    sent: () => answers.length,
  }
}

const refused = { ok: false, kind: 'network' } as const
const FAILED = '评论发送失败，请稍后重试'

it('sends one comment at a time, and says when one has failed', async () => {
  const { send, answer, sent, shell } = open()
  // The rows go in as morning, evening and reach the shell the other way round.
  expect(shell.props('rows')).toMatchObject([{ body: '晚' }, { body: '早' }])
  send()
  // The first is still under way, so this one is dropped and not queued.
  send()
  expect(sent()).toBe(1)
  expect(await answer(refused)).toEqual([false, FAILED, 0])
  send()
  expect(await answer(new Error('offline'))).toEqual([false, FAILED, 0])
  send()
  // This refusal ends the sending without a message, unlike a network failure.
  expect(await answer({ ok: false, kind: 'admission-required' })).toEqual([false, '', 0])
  send()
  expect(await answer({ ok: true })).toEqual([false, '', 1])
})

it('hears of a comment that was under way while the sheet was closed, but only that it has arrived', async () => {
  const { sheet, shell, send, answer, wanted } = open()
  const lookAway = async (): Promise<void> => {
    shell.vm.$emit('close')
    await sheet.setProps({ visible: false })
    await sheet.setProps({ visible: true })
  }
  send()
  await lookAway()
  // Opening the sheet again doesn't make the old comment wanted again, and its failure isn't
  // shown.
  expect([wanted[0]?.(), await answer(refused)]).toEqual([false, [false, '', 0]])
  send()
  await lookAway()
  // Success still raises the revision, although the sheet was closed meanwhile.
  expect(await answer({ ok: true })).toEqual([false, '', 1])
})
