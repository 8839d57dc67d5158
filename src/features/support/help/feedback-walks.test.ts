/*
 * Walks the feedback form and the report dialog through random losses, refusals and reopened
 * pages, and then counts what the server has filed. Both are wrapped in the same few functions, so
 * one walk serves for either. The words carry a running number, which makes each text unique and
 * shows a ticket filed twice.
 */
import { afterEach, beforeEach, expect, it } from 'vitest'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { openCreationPhone, type CreationPhone } from '../../../../tests/support/creation-phone'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { refuseForGood } from '../../../../tests/support/spoilt-calls'
import type { ReportTarget } from '../use-content-report'
import { useContentReport } from '../use-content-report'
import { useFeedbackForm } from './use-feedback-form'

const TICKETS = { path: '/api/v1/support/tickets', method: 'POST' }
/**
 * Each holds for a single call, so the next attempt can get through unless another fault has been
 * set.
 */
const LOSSES = [
  { ...TICKETS, does: 'drop-answer', times: 1 },
  { ...TICKETS, does: 'drop-request', times: 1 },
  { ...TICKETS, does: 'refuse', status: 503, times: 1 },
] as const
/**
 * The same target for every dialog, so a reopened one finds the report that was left unsettled.
 */
const TARGET: ReportTarget = { open: true, source: 'comment', conversationId: 'r1/c1' }

let phone: CreationPhone
beforeEach(async () => {
  phone = await openCreationPhone('buttons', 'xiaoman')
})
afterEach(() => {
  closePageSetups()
  phone.close()
})

function openFeedback() {
  const { form, isLocked, submit } = openPageSetup(() => useFeedbackForm(() => undefined)).result
  return {
    write: (text: string) => void Object.assign(form, { description: text, contact: '13800010001' }),
    isLocked: () => isLocked.value,
    isFiled: () => form.ticketId !== '',
    send: submit,
  }
}
function openReport() {
  const { form, isLocked, send } = openPageSetup(() =>
    useContentReport({ target: () => TARGET, close: () => undefined }),
  ).result
  return {
    write: (text: string) => void (form.explanation = text),
    isLocked: () => isLocked.value,
    isFiled: () => form.ticketId !== '',
    send,
  }
}

// Pairs each seed with both forms: the four usual seeds make eight walks.
it.each(seedsOr([1, 2, 3, 4]).flatMap((seed) => [openFeedback, openReport].map((open) => ({ seed, open }))))(
  'takes every word once, whatever was lost or refused before: $open.name, seed $seed',
  async ({ seed, open }) => {
    const chance = createChance(seed)
    const server = { fail: (fault: object) => phone.call('/dev/faults', fault) }
    let page = open()
    let count = 0
    /** Other words than before, unless these are still on their way. */
    async function tell(): Promise<void> {
      if (page.isFiled()) page = open()
      // A locked form still has a report of unknown outcome and must send the same words again. If
      // "words 3." got lost, it stays "words 3." until that is settled, and only then comes 4.
      if (!page.isLocked()) page.write(`words ${(count += 1)}.`)
      await page.send()
    }
    for (let step = 0; step < 20; step += 1) {
      if (chance.isIn(0.3)) await server.fail(chance.pick(LOSSES) ?? LOSSES[0])
      if (chance.isIn(0.3)) await refuseForGood(server, chance, [TICKETS])
      // Closes the page with whatever is unsettled. The new one has to take it up, or the words
      // could be filed twice.
      if (chance.isIn(0.2)) {
        closePageSetups()
        page = open()
      }
      await tell()
    }

    await phone.call('/dev/faults', {}, 'DELETE')
    // The first try may only settle what was left over from the walk, so there is a second one for
    // new words.
    for (let tries = 0; tries < 2 && !page.isFiled(); tries += 1) await tell()
    expect(page.isFiled()).toBe(true)
    const { items } = (await phone.call(`${TICKETS.path}/mine?limit=100`)) as { items: { description: string }[] }
    // Picks the numbered words out of the description, which may hold more than what was typed.
    const texts = items.map(({ description }) => /words \d+\./.exec(description)?.[0])
    // A set drops repeats, so the lists differ as soon as one text was filed twice.
    expect(texts).toEqual([...new Set(texts)])
  },
)
