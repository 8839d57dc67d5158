import type { ChatDisplayMessage } from '@/features/create/chat/messages/display-message'
import type { Walk, WalkWindow } from './walk'
import { listOffers, type Offer } from './walk-offers'
import type { Question } from './walk-questions'

type Done = string | number | undefined | void
type Step = (walk: Walk, window: WalkWindow) => Done | Promise<Done>
type StepName = 'write' | 'speak' | 'tap' | 'hide' | 'show' | 'kill' | 'switch' | 'begin' | 'network' | 'buy'

/** The open question of the chat, when the reply that puts it is on the screen. */
export function findQuestion({ server }: Walk, { page }: WalkWindow): Question | undefined {
  const question = server.questions.openIn(page.conversation.currentChatId.value ?? '')
  const isShown = page.rows.value.some(({ role, seq }) => role === 'assistant' && seq === question?.reply.seq)
  return isShown ? question : undefined
}

/** Words that were begun earlier, or while the last ones may still get an answer, or before talk and questions were read. */
function mayMeanAnother({ page: { turns, conversation, rows } }: WalkWindow): boolean {
  const { restoreState, creationDeliveryRestore } = conversation
  const isUnread = restoreState.value !== 'ready' || creationDeliveryRestore.value?.status === 'unknown'
  const isAnswering = rows.value.some(({ status, voice }) => status?.kind === 'waiting' || voice?.agentProcessing)
  const isAwaited = conversation.isBackendTurnPending.value || isAnswering
  return turns.composer.draft.value !== '' || isAwaited || isUnread
}

/** The question that a text answers whose writer begins it now. */
export const findMeant = (walk: Walk, window: WalkWindow): Question | undefined =>
  mayMeanAnother(window) ? undefined : findQuestion(walk, window)

/** Anything that somebody may do. Each step says what it did it with. */
export const steps: Record<StepName, Step> = {
  write(walk, window) {
    const { said, faults } = walk
    const { id, page, wishes } = window
    const question = findMeant(walk, window)
    const leaving = page.rows.value.find(isLeaving)
    const text = page.say(`第${said.size}句`)
    if (!text) return ''
    if (leaving) faults.push(`broken off by ${text}: ${leaving.content}`)
    wishes.push({ text, window: id, newIn: page.conversation.currentChatId.value, question })
    said.add(text)
    return text
  },
  async speak({ spoken, log }, { page }) {
    // Every step is one line of the log, so no other recording is as long.
    const durationMs = 1000 + log.length
    if (!(await page.speak(durationMs))) return ''
    spoken.add(durationMs)
    return durationMs
  },
  tap({ chance }, window) {
    const offer = chance.pick(listOffers(window.page))
    if (offer) tapOffer(window, offer)
    return offer?.label
  },
  hide: (_, { page }) => page.hide(),
  show: (_, { page }) => page.show(),
  kill: ({ reopen }, window) => reopen(window),
  switch({ chance, server }, { page }) {
    const chatId = chance.pick(server.listTalks())
    if (chatId !== page.conversation.publicChatId.value) void page.inLife(() => page.switchTo(chatId))
    return chatId
  },
  begin: (_, { page }) => void page.inLife(() => page.switchTo()),
  network({ chance }, { network }) {
    network.badShare = chance.pick([0, 0.3, 0.6, 1]) ?? 0
    return network.badShare
  },
  buy({ server }, { id, page, wishes }) {
    server.state.points += 5
    // The text that the question was about leaves next, also if it was sent again since and has another attempt by now.
    const refused = server.textOf(page.conversation.pointsRequirement.value?.requestId)
    if (page.shortage.shortfall.value) {
      if (refused) wishes.push({ text: refused, window: id })
      page.inLife(page.shortage.purchase)
    }
    page.hide()
    page.show()
  },
}

/** A text that goes out just now, for the first time or again. */
const isLeaving = ({ status }: ChatDisplayMessage): boolean =>
  status?.kind === 'sending' || (status?.busy === true && status.action === 'resend')

const ODDS = 'write write write write speak speak tap tap tap hide show show kill switch begin network network buy'
const PAUSES_MS = [0, 10, 40, 300, 3000, 15_000, 70_000, 200_000]

/** Does anything in any window, and lets some time pass. */
export async function takeStep(walk: Walk): Promise<void> {
  const { chance, clock, windows, log } = walk
  const name = chance.pick(ODDS.split(' ')) ?? 'tap'
  const window = chance.pick(windows)
  if (!window) return
  let done: Done
  void Promise.resolve(steps[name as StepName](walk, window)).then((result) => (done = result))
  const passedMs = chance.pick(PAUSES_MS) ?? 0
  await clock.pass(passedMs)
  log.push(`- ${windows.indexOf(window)} ${name} ${done ?? ''} +${passedMs}`)
}

export function tapOffer({ id, page, wishes }: WalkWindow, offer: Offer): void {
  const [, wish, text] = /^(resend|check) (.*)/.exec(offer.label) ?? []
  // A text that is looked for leaves later, when nothing is on its way any more.
  if (text && (wish === 'check' || !page.turns.sendLocked.value)) wishes.push({ text, window: id })
  void page.inLife(offer.tap)
}
