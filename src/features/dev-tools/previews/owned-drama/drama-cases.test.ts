/*
 * Checks the sample dramas from two sides: each publication must pass the decoder unchanged, and
 * the mounted preview must offer the buttons that fit its state.
 */
import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { decodeWorkPublication } from '@/features/create/works/drama-publication'
import { DRAMA_CASES, sampleDramaOf, type DramaCase } from './drama-cases'
import OwnedDramaPreview from './OwnedDramaPreview.vue'

it.each(DRAMA_CASES)('has a record that the server could send: $label', ({ key }) => {
  // Comparing with the input also catches a field that the decoder would drop or alter.
  const { publication } = sampleDramaOf(key)
  expect(decodeWorkPublication(publication)).toEqual(publication)
})

it.each<[DramaCase, string, string[]]>([
  ['public', 'published', ['下架作品', '编辑']],
  ['draft', 'unpublished', ['编辑']],
  ['reviewing', 'pending', []],
  ['delisted', 'removed', ['编辑']],
  ['updating', 'published', ['下架作品']],
  ['rejected', 'published', ['下架作品', '编辑']],
  ['restore', 'removed', ['编辑', '重新发布']],
  ['platform', 'removed', []],
  ['approved', 'approved', ['正式发布', '申请首映礼']],
])('offers the owner of a drama what "%s" allows', (state, visualStatus, actions) => {
  const view = mount(OwnedDramaPreview, { props: { state } })
  // Keeps enabled buttons with one of five exact labels. Their order on the page counts, because
  // the arrays are compared as they are.
  const offered = view
    .findAll('button')
    .filter((button) => button.attributes('disabled') === undefined)
    .map((button) => button.text())
    .filter((label) => /^(编辑|下架作品|重新发布|正式发布|申请首映礼)$/.test(label))
  expect(sampleDramaOf(state).visualStatus).toBe(visualStatus)
  expect(offered).toEqual(actions)
  // The rejection text must appear for `rejected` and be absent in the other eight states of this
  // table.
  expect(view.text().includes('请修改不符合要求的资料后再次提交。')).toBe(state === 'rejected')
})
