/*
 * Runs `useCreatorPromo` in a page setup with a stubbed `fetch` and a mocked navigator, and checks
 * what the button says and where a tap leads. Each test fills `answers`, then `open` waits until
 * the first query is over, so the tests start from a settled button.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { shallowRef } from 'vue'
import { getAccountState } from '@/features/account/account-state'
import { creation as creationOf } from '@/features/promo/creations/test-creation'
import { hideToast } from '@/platform/messages'
import { messages } from '@/platform/messages/message-state'
import { pageNavigator } from '@/platform/page-host/host'
import { signInAs, signOut } from '../../../../tests/support/account-app'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { useCreatorPromo } from './use-creator-promo'

const creation = (id: string, more: object = {}) =>
  creationOf({ id, owner_id: 'linwan', work_id: 'umbrella', version_id: 'v1', state: 'accepted', ...more })

let answers: Record<string, object | undefined>
beforeEach(() => {
  answers = {}
  vi.stubGlobal('fetch', async (address: string) => {
    // Cuts the address down to what stands between `promo-creations` and the query: the list has
    // the key "", the progress of one video "/made/progress". A key without an answer becomes a
    // 503.
    const answer = answers[address.replace(/^.*promo-creations|\?.*$/g, '')]
    return new Response(JSON.stringify(answer ?? {}), { status: answer ? 200 : 503 })
  })
  vi.spyOn(pageNavigator, 'run').mockResolvedValue({ ok: true })
  signInAs('linwan')
  getAccountState().login('linwan')
})
afterEach(() => {
  closePageSetups()
  hideToast()
  signOut()
})

async function open() {
  const isShown = shallowRef(true)
  const story = { assetId: 'umbrella', productionVersionId: 'v1' }
  const { result } = openPageSetup(() =>
    useCreatorPromo(
      () => story,
      () => isShown.value,
    ),
  )
  // The button has to be busy at once, before any answer has come.
  expect(result.button.value).toMatchObject({ label: '查询中…', isBusy: true })
  await vi.waitFor(() => expect(result.button.value.isBusy).toBe(false))
  return { isShown, ...result }
}
const opened = () => vi.mocked(pageNavigator.run).mock.calls.map(([call]) => ('url' in call ? call.url : ''))

it('begins a video for a story that has none, whatever becomes of other stories', async () => {
  // The only video belongs to the work "letter", so "umbrella" still counts as having none.
  answers[''] = { items: [creation('other', { work_id: 'letter' })] }
  const promo = await open()
  expect(promo.button.value).toEqual({ label: '生宣发视频', isBusy: false, isEnabled: true })
  await promo.open()
  expect(opened()).toEqual([expect.stringMatching(/promo-creation\?workId=umbrella.*&source=create&newCreationKey=/)])
})

it('goes on with a video that waits for its creator, and shows how far one is that is being made', async () => {
  answers[''] = { items: [creation('waiting')] }
  const waiting = await open()
  expect(waiting.button.value.label).toBe('继续生宣发')
  await waiting.open()
  expect(opened()).toEqual([expect.stringContaining('creationId=waiting')])

  answers = {
    '': { items: [creation('made', { asset_handoff_ready: true })] },
    '/made/progress': { stage: 'generating' },
  }
  const made = await open()
  // The progress has an address of its own, so its label may come later than the list that `open`
  // waits for.
  await vi.waitFor(() => expect(made.button.value.label).toBe('宣发生成中'))
  await made.open()
  expect(made.selection.row.value?.id).toBe('made')
  // Hiding the page turns `wanted` into "none", and the selected row has to go with it.
  made.isShown.value = false
  await vi.waitFor(() => expect(made.selection.row.value).toBeNull())
})

it('lets its creator ask again when nobody knows of a video', async () => {
  // No answers are set, so the list itself fails with a 503.
  const promo = await open()
  expect(promo.button.value).toEqual({ label: '查询状态', isBusy: false, isEnabled: true })
  await promo.open()
  // After a failed list a tap loads again instead of navigating: the second failure shows a toast,
  // and no page opens.
  expect([opened(), messages.state.toast?.text]).toEqual([[], '宣发制作记录暂时无法读取，请重试'])
})
