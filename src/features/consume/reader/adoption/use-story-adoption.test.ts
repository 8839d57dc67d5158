/*
 * Drives useStoryAdoption with answers that the test holds back, so it can act while a
 * confirmation is still on its way. One log takes confirm calls, notices and addresses in the
 * order they happen, which shows both what was done and what was left undone.
 */
import { expect, it } from 'vitest'
import { messages } from '@/platform/messages/message-state'
import { useStoryAdoption } from './use-story-adoption'

type Confirm = Parameters<typeof useStoryAdoption>[0]['confirm']
type Answer = Awaited<ReturnType<Confirm>>

const TARGET = { assetId: 'a', draftSequence: 3, storyId: '雨 1' }
const CONFIRMED: Answer = { ok: true, data: { assetId: 'a', state: 'confirmed' } }

/** The author has asked for the version and said yes. */
function confirmOnce() {
  const answers: ((answer: Answer | Promise<Answer>) => void)[] = []
  const log: string[] = []
  const page = { isValid: true }
  const adoption = useStoryAdoption({
    confirm: (assetId, draftSequence) => {
      log.push(`confirm ${assetId} ${draftSequence}`)
      return new Promise((resolve) => answers.push(resolve))
    },
    captureValidity: () => () => page.isValid,
    notify: (text) => log.push(text),
    navigate: (url) => log.push(url),
  })
  const answer = async (index: number, reply: Answer | Promise<Answer>): Promise<void> => {
    answers[index]?.(reply)
    // A timer runs only after the pending promise callbacks, so the whole confirmation has
    // finished by then.
    await new Promise((resolve) => setTimeout(resolve))
  }
  adoption.request(TARGET)
  void adoption.confirm()
  return { adoption, answer, log, page }
}

it('adopts a version once, and leads on to its information', async () => {
  const { adoption, answer, log } = confirmOnce()
  // Neither this second confirm nor the close has an effect while the first is under way.
  void adoption.confirm()
  adoption.close()
  expect([adoption.target.value, adoption.confirming.value]).toEqual([TARGET, true])
  await answer(0, CONFIRMED)
  expect(log).toEqual([
    'confirm a 3',
    '版本已确认，请完善故事信息',
    '/pages/create/story-info-editor?assetId=a&storyId=%E9%9B%A8%201&first=1',
  ])
  expect([adoption.target.value, adoption.confirming.value]).toEqual([undefined, false])
})

// Replies come from functions so that the rejected promise arises only inside its own test, where
// it is handled.
it.each<[string, () => Answer | Promise<Answer>]>([
  ['草稿已更新', () => ({ ok: false, message: '草稿已更新' })],
  ['确认结果不匹配，请刷新后重试', () => ({ ok: true, data: { assetId: 'b', state: 'confirmed' } })],
  ['确认结果不匹配，请刷新后重试', () => ({ ok: true, data: { assetId: 'a', state: 'unconfirmed' } })],
  ['确认未完成，请稍后重试', () => Promise.reject(new Error('offline'))],
])('keeps asking after a failure: %s', async (message, reply) => {
  const { adoption, answer, log } = confirmOnce()
  await answer(0, reply())
  // A log of one entry means no notice and no navigation; the target stays, so the author can try
  // again.
  expect([log.length, adoption.target.value, adoption.confirming.value]).toEqual([1, TARGET, false])
  expect(messages.state.toast?.text).toBe(message)
})

it('says nothing to whoever has come since', async () => {
  const { adoption, answer, log, page } = confirmOnce()
  // Makes the first confirmation stale and frees the way for a second. Answer 0 then changes
  // nothing, while answer 1 is still current and ends the confirming state, but the invalid page
  // keeps it from notifying or navigating.
  adoption.reset()
  adoption.request(TARGET)
  void adoption.confirm()
  await answer(0, CONFIRMED)
  expect([adoption.target.value, adoption.confirming.value]).toEqual([TARGET, true])
  page.isValid = false
  await answer(1, CONFIRMED)
  expect([log, adoption.confirming.value]).toEqual([['confirm a 3', 'confirm a 3'], false])
})
