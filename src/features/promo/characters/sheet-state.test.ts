/*
 * Checks what describePersonSheet offers, with facts built from small defaults so that a case
 * names only what differs. The table covers the label, the intent and the disabled flag, and two
 * further tests cover the status line and the reload and footer flags.
 */
import { expect, it } from 'vitest'
import type { PersonPreview, PersonPreviewPeriod } from './person-library-types'
import { describePersonSheet, type PersonSheetFacts } from './sheet-state'
import { generation, roleUse } from './test-persons'

/**
 * The defaults describe a required age with one loaded picture, so nothing is missing or broken
 * unless a case says so.
 */
const period = (more: Partial<PersonPreviewPeriod> = {}): PersonPreviewPeriod => ({
  id: '青年',
  label: '青年',
  required: true,
  definition: '',
  state: 'ready',
  images: [{ key: 'one', url: 'data:', loaded: true, failed: false }],
  ...more,
})
const preview = (more: Partial<PersonPreview> = {}): PersonPreview => ({
  personId: 'one',
  name: '苏云',
  roleId: 'hero',
  periods: [period()],
  loading: false,
  message: '',
  ...more,
})
const missing = preview({ periods: [period({ state: 'missing', images: [] })] })
/**
 * These facts alone give an enabled button: historyReady ends the preparing state, and imageReady
 * allows the confirmation.
 */
const ready = { preview: preview(), imageReady: true, historyReady: true }
const drawing = generation('new', { state: 'pending' })

// The columns are the name of the case, the facts, the label, the intent and whether the button is
// disabled. The case without an age has imageReady false and is still enabled, because completing
// needs no picture.
it.each<[string, PersonSheetFacts, string, string, boolean]>([
  ['whole', ready, '选择该人物', 'confirm', false],
  ['chosen already', { ...ready, confirmed: true }, '确认使用', 'confirm', false],
  ['not read yet', { ...ready, historyReady: false }, '准备中…', 'confirm', true],
  ['without an age', { ...ready, preview: missing, imageReady: false }, '补齐本片所需时期', 'complete', false],
  ['getting that age', { ...ready, preview: missing, busy: true, action: 'complete' }, '生成中…', 'complete', true],
  ['being confirmed', { ...ready, busy: true, action: 'confirm' }, '确认中…', 'confirm', true],
  ['stopped on the way to the role', { ...ready, pending: true, recoverable: true }, '重试确认', 'recover', false],
  [
    'stopped while it was drawn',
    { ...ready, preview: { ...missing, operation: drawing }, pending: true, recoverable: true },
    '重试生成',
    'recover',
    false,
  ],
  [
    'looked at while all choices are on their way',
    { ...ready, confirmed: true, batchPending: true },
    '继续整套确认',
    'continue',
    false,
  ],
])('offers for a person that is %s what can be done', (_, facts, label, intent, isDisabled) => {
  // None of these cases may ask for a reload, so that flag is fixed here instead of taking a
  // column.
  expect(describePersonSheet(facts)).toMatchObject({ label, intent, isDisabled, needsReload: false })
})

it('leaves out what the spinning button says already, and only that', () => {
  const message = '正在确认人物。'
  // Pending makes the sheet wait, as the preview has no source generation, and the message then
  // matches the repeated phrases. Without pending the same words stay, and an error replaces the
  // message and isn't a repeated phrase.
  const open = preview({ message, operation: roleUse('choice', 1, { state: 'pending' }) })
  expect(describePersonSheet({ ...ready, preview: open, pending: true }).status).toBe('')
  expect(describePersonSheet({ ...ready, preview: preview({ message }) }).status).toBe(message)
  expect(describePersonSheet({ ...ready, pending: true, error: '确认未完成，请重试' }).status).toBe(
    '确认未完成，请重试',
  )
})

it('asks for a lost picture again, also where nothing can be chosen', () => {
  // A failed period asks for a reload, and that alone brings the footer back for a read-only
  // preview. The intact read-only one below has none.
  const lost = preview({ readOnly: true, periods: [period({ state: 'failed' })] })
  expect(describePersonSheet({ ...ready, preview: lost })).toMatchObject({ needsReload: true, hasFooter: true })
  expect(describePersonSheet({ ...ready, preview: preview({ readOnly: true }) }).hasFooter).toBe(false)
})
