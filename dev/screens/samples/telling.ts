/*
 * Sample states for the chat in which stories are told and for the screen of test scenarios. The
 * chat's states come from probes, which are created as soon as this module loads, while those of
 * the scenarios are plain data.
 */
import { createChatProbe } from '../../chat/chat-probe'
import { sampleOf } from '../screen-sample'

/**
 * Passes on view and operations alone, so nothing else that a probe may return reaches the screen
 * as a property.
 */
const roomOf = (room: string) => {
  const { view, operations } = createChatProbe(new URLSearchParams({ room, rows: '12' }))
  return { view, operations }
}

const made = { storyId: 'story-umbrella', createdAt: '2026-12-01T08:00:00Z' }
/**
 * made is spread first, so a batch could bring a storyId or createdAt of its own; none of these
 * does.
 */
const batches = [
  { batchId: 'batch-1', title: '雨夜修伞 · 成功场景', scenario: 'success', phase: 'ready' },
  { batchId: 'batch-2', title: '第三颗钉子上的那把红伞和它后来的所有主人', scenario: 'fail_once', phase: 'failed' },
  { batchId: 'batch-3', title: '夜班列车', scenario: 'success', phase: 'done' },
].map((batch) => ({ ...made, ...batch }))
/**
 * This alone is the empty state. isSelectionListed isn't derived: it may be true only where
 * selectedId is among the batches, as batch-1 is in "full".
 */
const testers = {
  isAllowed: true,
  isEnabled: true,
  isBusy: false,
  error: '',
  batches: [],
  selectedId: '',
  isSelectionListed: false,
}

export default {
  CreateChatScreen: sampleOf(() => import('@/features/create/tab/screen/CreateChatScreen.vue'), {
    route: 'pages/create/create-entry',
    states: {
      talk: roomOf('talk'),
      first: roomOf('first'),
      spoken: roomOf('spoken'),
      loading: roomOf('loading'),
      failed: roomOf('offline'),
    },
  }),
  TestScenariosScreen: sampleOf(() => import('@/features/create/test-scenarios/TestScenariosScreen.vue'), {
    route: 'pages/create/story-test-scenarios',
    states: {
      full: { ...testers, batches, selectedId: 'batch-1', isSelectionListed: true },
      loading: { ...testers, isBusy: true },
      failed: { ...testers, error: '测试批次读取失败' },
      empty: testers,
      closed: { ...testers, isEnabled: false },
    },
  }),
}
