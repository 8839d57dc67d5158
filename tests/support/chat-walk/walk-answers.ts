import type { Walk, WalkWindow } from './walk'
import { listOffers } from './walk-offers'
import { findMeant, findQuestion, steps, tapOffer } from './walk-steps'

/** How somebody may answer who doesn't wait for the end of it. */
const AWAY_MS = [0, 300, 3000, 70_000]
const SOON_MS = [0, 10, 30, 60, 300]
/** Before the reply, with it, and while the chat is still being read with it. */
const TYPING_AFTER_MS = [0, 300, 2000, 4000, 4100, 4500, 6000]
const SAYING_AFTER_MS = [100, 300, 1000, 3000, 10_000]
/** Of a spoken message whose call got lost, the page asks for two minutes before it offers to send it again. */
const PATIENCE_MS = { write: 30_000, speak: 150_000 }

/** Somebody answers every question that stands before them. Which one is open, the server says and not the page. */
export async function answerQuestions(walk: Walk): Promise<void> {
  const { clock, windows, server, faults } = walk
  server.state.points = 1000
  for (const window of windows) {
    if (!window.page.visit.activity.active) window.page.show()
    await clock.pass(20_000)
    // What was begun earlier may have been meant for another question, or for none.
    if (window.page.turns.composer.draft.value) await steps.write(walk, window)
    await clock.pass(20_000)
    const question = findQuestion(walk, window)
    if (!question || window.page.turns.sendLocked.value) continue
    const words = await answer(walk, window)
    const heard = server.messages.filter((message) => message.words === words)
    const answered = heard.map((message) => message.answered?.deliveryId ?? 'nothing')
    if (answered.join() !== question.deliveryId)
      faults.push(`${words} should answer ${question.deliveryId}, and answers ${answered.join() || 'never'}`)
    if (!window.page.turns.composer.draft.value) continue
    const text = String(await steps.write(walk, window))
    await clock.pass(20_000)
    if (server.outdated.has(text)) faults.push(`refused: ${text}`)
  }
}

/** Gives what was said. A call may get lost meanwhile, and the page may be left in the middle. Only then may a tap be needed. */
async function answer(walk: Walk, window: WalkWindow): Promise<string> {
  const { clock, answering, log, server } = walk
  const { network, page } = window
  const manner = answering.isIn(0.3) ? 'speak' : 'write'
  const patienceMs = PATIENCE_MS[manner]
  const lostIn = answering.pick([undefined, undefined, 0, 1, 2, 3, 4, 5])
  network.lostIn = lostIn
  network.isUnheard = manner === 'write' && lostIn !== undefined && answering.isIn(0.5)
  const words = String(await steps[manner](walk, window))
  log.push(`- answer ${window.id} ${manner} ${words} ${lostIn ?? ''}`)
  if (manner === 'speak') await typeOn(walk, window)
  await leaveNowAndThen(walk, window)
  if (network.isUnheard) await sayMore(walk, window, words)
  await clock.pass(patienceMs)
  network.lostIn = undefined
  network.isUnheard = false
  const taps = manner === 'speak' || lostIn !== undefined ? 3 : 0
  for (let tap = 0; tap < taps; tap += 1) {
    const offer = listOffers(page).find(({ label }) => label.endsWith(` ${words}`))
    if (!offer || server.messages.some((message) => message.words === words)) break
    log.push(`- answer ${offer.label}`)
    tapOffer(window, offer)
    // What is spoken isn't sent again for who leaves at once, and keeps its button.
    if (tap === 0) await leaveNowAndThen(walk, window)
    await clock.pass(patienceMs)
  }
  return words
}

/** Somebody goes on talking who has heard nothing of an answer that has arrived. */
async function sayMore(walk: Walk, window: WalkWindow, words: string): Promise<void> {
  const { clock, answering, server, log, faults } = walk
  await clock.pass(answering.pick(SAYING_AFTER_MS) ?? 0)
  window.network.lostIn = undefined
  if (!server.messages.some((message) => message.words === words)) return
  const more = String(await steps.write(walk, window))
  log.push(`  went on with ${more}`)
  await clock.pass(20_000)
  if (server.outdated.has(more)) faults.push(`refused: ${more}`)
}

/** Begins a text while what was spoken is being answered, or soon after. It is sent later. */
async function typeOn(walk: Walk, window: WalkWindow): Promise<void> {
  const { clock, answering, said, log } = walk
  const { id, page, wishes } = window
  await clock.pass(answering.pick(TYPING_AFTER_MS) ?? 0)
  const text = `第${said.size}句`
  const question = findMeant(walk, window)
  page.inLife(() => page.turns.updateDraft(text))
  wishes.push({ text, window: id, question })
  log.push(`  typed ${text} ${question?.deliveryId ?? ''}`)
}

async function leaveNowAndThen({ clock, answering, log }: Walk, { page }: WalkWindow): Promise<void> {
  if (answering.isIn(0.5)) return
  const soonMs = answering.pick(SOON_MS) ?? 0
  const awayMs = answering.pick(AWAY_MS) ?? 0
  log.push(`  left after ${soonMs} for ${awayMs}`)
  await clock.pass(soonMs)
  page.hide()
  await clock.pass(awayMs)
  page.show()
}
