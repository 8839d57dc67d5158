import type { ChatDisplayMessage } from '@/features/create/chat/messages/display-message'
import { listPendingTurns } from '@/features/create/chat/records/pending-turns'
import type { Walk, WalkWindow } from './walk'
import { answerQuestions } from './walk-answers'
import { listOffers } from './walk-offers'
import type { WalkPage } from './walk-page'
import { tapOffer } from './walk-steps'

/** An open page shows all that was answered there, without a tap. */
export async function stayWithPages(walk: Walk): Promise<void> {
  const { clock, server, windows, faults } = walk
  await clock.pass(500_000)
  if (walk.hasQuestions) await answerQuestions(walk)
  for (const { page } of windows) {
    if (!page.visit.activity.active) continue
    if (walk.hasNews) checkPlace(walk, page)
    checkAnswers(walk, page)
    void page.inLife(() => page.conversation.refreshLatest())
    await clock.pass(20_000)
    const chatId = page.conversation.currentChatId.value
    if (chatId === null) continue
    await checkHistory(walk, page, page.conversation.publicChatId.value ?? '')
    await clock.pass(20_000)
    const shown = page.rows.value.map(({ seq }) => seq)
    const missed = server.messages.filter(
      (message) =>
        page.seen.sent.has(message.attemptId) &&
        message.chatId === chatId &&
        shown.includes(message.replySeq) &&
        message.storyAt > page.seen.story,
    )
    if (missed.length > 0) faults.push(`story not read after ${missed.map(({ words }) => words).join()}`)
  }
}

/** A page that stays open gets to the last chat of its talk by itself, also when another phone has moved the talk on. */
function checkPlace({ server, faults }: Walk, { conversation }: WalkPage): void {
  const { value: rootChatId } = conversation.publicChatId
  const last = server.talkOf(rootChatId ?? '').at(-1)?.record.chatId ?? null
  if (conversation.currentChatId.value !== last)
    faults.push(`stays in ${conversation.currentChatId.value} instead of ${last}`)
}

/**
 * A text that this page has sent, and that an earlier chat has answered late, stands there with its answer. If the server hadn't
 * heard of it when the page looked for it, it can be sent again until the talk is read anew.
 */
function checkAnswers({ server, faults }: Walk, { rows, seen, conversation }: WalkPage): void {
  const { value: shown } = rows
  for (const { attemptId, chatId, words, eventId, replySeq } of server.messages) {
    const isAbove = chatId !== conversation.currentChatId.value && conversation.isInTalk(chatId)
    if (!replySeq || !isAbove || !seen.sent.has(attemptId)) continue
    const index = shown.findIndex(({ role, content }) => role === 'user' && content === words)
    if (shown[index]?.status?.action === 'resend') continue
    const next = shown[index + 1]
    const isAnswered = next?.role === 'assistant' && next.content !== ''
    const hasAnswer = isAnswered || shown.some(({ replyToUserMessageEventId }) => replyToUserMessageEventId === eventId)
    if (index >= 0 && !hasAnswer) faults.push(`without its answer: ${words}`)
  }
}

/** Looks through all chats and taps every button, until nothing is left to tap. */
export async function tapEverything(walk: Walk): Promise<void> {
  const { clock, server, windows } = walk
  for (let round = 0, isDone = false; round < 6 && !isDone; round += 1) {
    isDone = true
    for (const window of windows) {
      const { page } = window
      page.hide()
      page.show()
      await clock.pass(30_000)
      for (const chatId of server.listTalks()) {
        if (chatId !== page.conversation.publicChatId.value) void page.inLife(() => page.switchTo(chatId))
        await clock.pass(3000)
        if (await tapAll(walk, window)) isDone = false
      }
    }
  }
  // A new conversation that never got a chat may still hold words.
  for (const window of windows) {
    void window.page.inLife(() => window.page.switchTo())
    await clock.pass(5000)
    await tapAll(walk, window)
  }
}

/** Tells whether there was anything to tap, or may be soon: what is being looked for has no button yet. */
async function tapAll({ clock, log }: Walk, window: WalkWindow): Promise<boolean> {
  const labels = listOffers(window.page).map(({ label }) => label)
  for (const label of labels) {
    const offer = listOffers(window.page).find((one) => one.label === label)
    if (!offer) continue
    log.push(`- end ${label}`)
    tapOffer(window, offer)
    await clock.pass(20_000)
  }
  return labels.length > 0 || window.page.rows.value.some(({ status }) => status !== undefined)
}

/** Then every message has been accepted once, is answered, and stands in one place of every window. */
export async function checkEnd(walk: Walk): Promise<void> {
  const { clock, server, windows, faults } = walk
  for (const { page } of windows) {
    for (const chatId of server.listTalks()) {
      void page.inLife(() => page.switchTo(chatId))
      await clock.pass(3000)
      await checkHistory(walk, page, chatId)
      checkRows(walk, page)
    }
    const { ends, story } = page.seen
    if (new Set(ends).size < ends.length) faults.push(`told twice: ${ends.join()}`)
    if (story !== server.state.story) faults.push(`story read to ${story} of ${server.state.story}`)
  }
  checkAccepted(walk)
}

function checkAccepted({ server, windows, said, spoken, faults }: Walk): void {
  const accepted = server.messages.filter(({ isUnbegun }) => !isUnbegun).map(({ words }) => words)
  if (new Set(accepted).size < accepted.length) faults.push(`accepted twice: ${accepted.join()}`)
  const kept = windows.flatMap(({ page }) => [
    ...page.inLife(() => listPendingTurns(page.life.owner)).map(({ text }) => text),
    page.turns.composer.draft.value,
  ])
  for (const words of [...said, ...[...spoken].map(String)]) {
    // It stands there with its reason, and can't be sent.
    const isOver = server.outdated.has(words) && kept.includes(words)
    if (!accepted.includes(words) && !isOver)
      faults.push(`${kept.includes(words) ? 'not delivered' : 'lost'}: ${words}`)
  }
}

function checkRows({ server, faults }: Walk, { rows }: WalkPage): void {
  const own = rows.value.filter(({ role }) => role === 'user')
  const shown = own.map(({ content, voice }) => content || String(voice?.durationMs))
  if (new Set(shown).size < shown.length) faults.push(`shown twice: ${shown.join()}`)
  for (const { content, voice, status } of own) {
    const isOpen = voice && (voice.state !== 'ready' || voice.agentProcessing || voice.recoveryPending)
    const isOver = server.outdated.has(content) && status?.kind === 'not-sent' && !status.action
    if ((status && !isOver) || isOpen) faults.push(`shown as open: ${content} ${JSON.stringify(status ?? voice)}`)
  }
}

/** Reads the open talk from its end to its beginning. */
async function checkHistory({ clock, server, faults }: Walk, page: WalkPage, rootChatId: string): Promise<void> {
  const { conversation, rows } = page
  for (let pages = 0; pages < 40 && conversation.hasOlder.value; pages += 1) {
    void page.inLife(() => conversation.loadOlder())
    await clock.pass(200)
  }
  const talk = server.talkOf(rootChatId)
  const last = talk.at(-1)?.record.chatId
  if (conversation.currentChatId.value !== last)
    faults.push(`in ${conversation.currentChatId.value} instead of ${last}`)
  for (const { record, items } of talk) {
    const own = rows.value.filter(({ metadata }) => (metadata?.historyChatId ?? last) === record.chatId)
    // Replies stand with what they answer, also when something else was said meanwhile.
    const seqs = own.flatMap(seqOf).sort((one, other) => one - other)
    const written = items.map(({ seq }) => seq)
    if (seqs.join() !== written.join()) faults.push(`${record.chatId} shows ${seqs.join()} of ${written.length}`)
  }
}

/** The rows of an earlier chat have no number of their own, and can be read aloud by it. */
function seqOf({ seq, readAloudRef }: ChatDisplayMessage): number | [] {
  return seq ?? (readAloudRef?.kind === 'message' ? readAloudRef.seq : [])
}
