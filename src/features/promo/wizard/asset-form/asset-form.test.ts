/*
 * Checks the draft rules on their own, then the mounted form. The table passes whole drafts to
 * `assetDraftProblem`, and `open` mounts the component for one prop requirement, with props that
 * each test can override. What the form does is read from its emitted events.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { assetDraftProblem, emptyAssetDraft } from './asset-draft'
import PromoAssetForm from './PromoAssetForm.vue'

const ai = emptyAssetDraft('ai')
const photo = { ...emptyAssetDraft('photo'), references: { face: 'blob:face' } }

it.each([
  ['a photo that is still missing', emptyAssetDraft('photo'), 'prop', '请先选择一张清晰照片'],
  ['a portrait that nobody has agreed to', photo, 'character', '请先确认肖像授权'],
  ['the photo of a prop', photo, 'prop', ''],
  ['the longest description', { ...ai, description: '雨'.repeat(2000) }, 'character', ''],
  ['one character more', { ...ai, description: '雨'.repeat(2001) }, 'character', '补充描述最多 2000 字'],
  ['a scene with a wrong year', { ...ai, year: '01' }, 'scene', ''],
] as const)('knows what is wrong with %s', (_, draft, kind, problem) => {
  expect(assetDraftProblem(draft, kind)).toBe(problem)
})

function open(props: object = {}) {
  const requirement = { id: 'umbrella', kind: 'prop' as const, name: '旧伞', description: '一把旧伞' }
  const form = mount(PromoAssetForm, { props: { requirement, draft: ai, requiredPeriods: [], error: '', ...props } })
  return { form, main: () => form.findAll('button').at(-1) }
}

it('takes either a year or an era', async () => {
  const { form } = open({ draft: { ...ai, era: '民国' } })
  // Nobody passes the emitted draft back in, so the props still hold 民国 at the click. The first
  // event must drop that era itself when it sets the year.
  await form.get('input').setValue('1998')
  await form.findAll('[aria-pressed]').at(0)?.trigger('click')
  expect(form.emitted('update')).toEqual([[{ ...ai, year: '1998' }], [{ ...ai, era: '古代' }]])
})

it('offers only to go on with a generation that was cut off', async () => {
  const { form, main } = open({ draft: emptyAssetDraft('photo'), retryGeneration: true })
  // `PROMO_ERAS` has 11 entries, so this count can't be reached by that many buttons alone.
  expect(form.findAll('button:disabled').length).toBeGreaterThan(11)
  await main()?.trigger('click')
  expect([main()?.text(), form.emitted('submit')]).toEqual(['重试', [[]]])
})
