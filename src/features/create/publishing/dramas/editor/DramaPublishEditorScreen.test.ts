import { mount } from '@vue/test-utils'
import { expect, it } from 'vitest'
import { sampleOwnedDrama, samplePublication } from '../../../../../../tests/support/owned-drama'
import { decodeDramaWorkDetail } from '../../../works/work-lists'
import DramaPublishEditorScreen from './DramaPublishEditorScreen.vue'

const publication = samplePublication('draft', { may: ['canEdit', 'canSubmit'] })
const decoded = decodeDramaWorkDetail(sampleOwnedDrama({ publication }))
const props = {
  drama: decoded.ok ? decoded.data : null,
  loading: false,
  title: '红灯笼',
  description: '三十年后，女儿提着灯笼，一家一家去问那笔人情。',
  releasePreset: 'public',
  busy: false,
  conflict: false,
  resultUnconfirmed: false,
  message: null,
  reviewLocked: false,
  coverBusy: false,
  coverAwaited: false,
  coverCandidateUrl: null,
  aiSynopsisBusy: false,
  aiSynopsisItems: [],
  saveDisabled: false,
  step: 3,
  navigating: false,
  retryLabel: '',
} as const

it.each([
  ['保存', '保存保存中…'],
  ['保存并提交', '保存并提交提交中…'],
])('says what "%s" does, and nothing else', async (name, waiting) => {
  const screen = mount(DramaPublishEditorScreen, { props })
  await screen
    .findAll('button')
    .find((button) => button.text() === name)
    ?.trigger('click')
  await screen.setProps({ busy: true })
  expect(screen.findAll('button[aria-busy]').map((button) => button.text())).toEqual([waiting])
})
