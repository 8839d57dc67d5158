/*
 * Lets one person use the messages tab for a random walk of 80 steps against a test back end and a
 * rough network, while friends write. After each deed, and again after a pause, look compares the
 * rows with the unread badge and with the words last said. Faults are gathered as texts instead of
 * stopping the walk, and an empty list means that it went well. At the end the losses stop, and
 * the rows must agree with what the back end lists.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { effectScope } from 'vue'
import { getConsumerSession } from '@/api/consumer-auth'
import { restoreLoginIdentity } from '@/features/account/session-guard'
import { pageNavigator } from '@/platform/page-host/host'
import { findSamplePerson } from '../../../../service/people'
import { signOut } from '../../../../tests/support/account-app'
import { openBackEnd } from '../../../../tests/support/back-end'
import { createChance, seedsOr } from '../../../../tests/support/chance'
import { closePageSetups, openPageSetup } from '../../../../tests/support/page-setup'
import { openRoughNetwork } from '../../../../tests/support/rough-network'
import { inboxBadgeCount, refreshInboxBadge, setInboxBadgeVisible, startInboxBadgeSync } from '../inbox/inbox-badge'
import { decodeConversationPage } from '../inbox/inbox-pages'
import { useChatThread } from '../thread/use-chat-thread'
import { buildMessagesHubRows } from './hub-rows'
import { useMessagesTab } from './use-messages-tab'

/** Two friends, with whom nobody has talked yet, and a stranger. */
const FRIENDS = ['chenmo', 'suye', 'guyun']
/** Writes once, in the end. */
const LAST_WRITER = 'chujian'
/** A friend writes, one opens a talk, says something, leaves it, pulls the list, looks elsewhere, and the app asks by itself. */
const DEEDS = Array.from('wwwwoossssllpphb')

beforeEach(() => {
  localStorage.clear()
  vi.useFakeTimers({ now: Date.parse('2026-12-24T12:00:00Z') })
  // Nothing is really navigated. The address is kept, because the walk reads the conversation's id
  // from it.
  vi.spyOn(pageNavigator, 'run').mockImplementation(async (navigation) => {
    opened = navigation.kind === 'back' ? '' : navigation.url
    return { ok: true }
  })
  startInboxBadgeSync()
  setInboxBadgeVisible(true)
})
afterEach(() => {
  // Pages, badge and session end while the clock is still fake, and real time returns last.
  closePageSetups()
  setInboxBadgeVisible(false)
  signOut()
  vi.useRealTimers()
})

let opened = ''
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms)

async function live(seed: number): Promise<string[]> {
  // One source of chance drives both the network and the deeds, so the seed decides the walk.
  const chance = createChance(seed)
  const backEnd = openBackEnd()
  const network = openRoughNetwork(backEnd, chance)
  const faults = new Set<string>()
  const own = findSamplePerson('linwan')?.userId ?? ''
  const tokens = new Map<string, string>()
  for (const name of [...FRIENDS, LAST_WRITER]) tokens.set(name, (await backEnd.signInAs(name)).accessToken ?? '')
  const ask = (name: string, method: string, path: string, body?: object) =>
    backEnd.ask(method, path, body, { Authorization: `Bearer ${tokens.get(name)}` })
  const { accessToken = '', refreshToken = '' } = await backEnd.signInAs('linwan')
  tokens.set('linwan', accessToken)
  getConsumerSession().setSession({ accessToken, refreshToken })
  restoreLoginIdentity()

  const { result: tab, show, hide } = openPageSetup(useMessagesTab)
  // Built from the lists and not from drawn frames, so waiting for pictures plays no part in what
  // look sees.
  const readRows = () =>
    buildMessagesHubRows({
      conversations: tab.hub.value.conversations,
      strangers: tab.hub.value.strangerConversations,
      notifications: tab.hub.value.notifications,
      friends: tab.view.value.friends.items,
      now: Date.now(),
    })
  /** The last words of each talk, said by either side. */
  const last = new Map<string, string[]>()
  let talk: { conversationId: string; thread: ReturnType<typeof useChatThread>; leave(): void } | undefined

  function look(): void {
    const rows = readRows()
    const sum = rows.reduce((all, { badge }) => all + badge, 0)
    // The sum takes in the two notification rows as well as the talks, so the badge has to count
    // both.
    if (sum !== inboxBadgeCount.value) faults.add(`${sum} unread in the rows, ${inboxBadgeCount.value} on the badge`)
    for (const [conversationId, words] of last) {
      const row = rows.find(({ id }) => id === conversationId)
      // What friends wrote since may not have arrived yet, so one's own last words and each later
      // one of theirs are accepted.
      if (!row || !words.includes(row.preview))
        faults.add(`"${words.at(-1)}" is not in the list, but "${row?.preview}"`)
    }
  }

  async function write(name: string, text: string): Promise<string> {
    const conversation = await ask(name, 'POST', '/api/v1/conversations', { participantIds: [own] })
    const { conversationId } = conversation as { conversationId: string }
    // The text also serves as the message's client id, which the running count in the walk's texts
    // keeps distinct.
    await ask(name, 'POST', '/api/v1/messages', { conversationId, clientMessageId: text, kind: 'text', text })
    return conversationId
  }

  let count = 0
  async function doAnything(): Promise<void> {
    // Repeated letters weigh a deed: of the sixteen places four are w and one is b.
    const luck = chance.pick(DEEDS)
    const friend = chance.pick(FRIENDS) ?? ''
    const friendId = findSamplePerson(friend)?.userId ?? ''
    if (luck === 'w') {
      const text = `${friend} ${(count += 1)}`
      // Talks in which one has said nothing yet have no entry, and nothing is noted for them.
      last.get(await write(friend, text))?.push(text)
    }
    if (luck === 'o' && !talk) {
      opened = ''
      // Time must move while the call is awaited, since under the fake clock its timers would not
      // fire otherwise.
      await Promise.all([tab.openDirectMessage(friendId), pass(16_000)])
      const conversationId = decodeURIComponent(opened.split('conversationId=')[1] ?? '')
      // Opening may fail on this network. The address was emptied before, so it stays empty and no
      // talk begins.
      if (!conversationId) return
      // A detached scope keeps the thread alive on its own until leave stops it.
      const scope = effectScope(true)
      const thread = scope.run(() => useChatThread(conversationId, () => true))
      hide()
      if (thread) talk = { conversationId, thread, leave: () => scope.stop() }
    }
    if (luck === 's' && talk) {
      const text = `linwan ${(count += 1)}`
      talk.thread.sendText(text)
      // Starts the list anew: the look that follows at once accepts nothing but these words,
      // before any time has passed.
      last.set(talk.conversationId, [text])
    }
    if (luck === 'l' && talk) {
      talk.leave()
      talk = undefined
      show()
    }
    if (luck === 'p') tab.refresh()
    if (luck === 'h') show()
    if (luck === 'b') void refreshInboxBadge()
    // With a talk open, everything up to its last message counts as seen, or up to 0 while it has
    // none.
    if (talk) talk.thread.see(talk.thread.messages.value.at(-1)?.sequence ?? 0)
  }

  for (let step = 0; step < 80; step += 1) {
    await doAnything()
    look()
    await pass(chance.pick([0, 100, 700, 3000]) ?? 0)
    look()
  }
  // From here on new calls get through, so the checks below can ask for exact results.
  network.lossRate = 0
  // Calls from before may still hang.
  const lastId = await write(LAST_WRITER, '在吗')
  await pass(1100)
  show()
  await pass(4000)
  if (!readRows().some(({ id }) => id === lastId)) faults.add('who wrote before the tab was opened is not in the list')
  await pass(60_000)
  await Promise.all([refreshInboxBadge(true), pass(20_000)])
  look()
  const page = decodeConversationPage(await ask('linwan', 'GET', '/api/v1/conversations'))
  const listed = page.ok ? [...page.data.items, ...page.data.strangerItems] : []
  // Now the back end decides: the preview has to be its latest message, not just one of the words
  // noted.
  for (const { conversationId, latestMessage } of listed.filter((one) => last.has(one.conversationId))) {
    const preview = readRows().find(({ id }) => id === conversationId)?.preview
    if (preview !== latestMessage?.text) faults.add(`"${preview}" in the end, not "${latestMessage?.text}"`)
  }
  talk?.leave()
  return [...faults]
}

// After a change to the lists, let some hundred others walk: SEEDS=1-300
it.each(seedsOr([1, 2, 3, 699]))(
  'has own words in the list at once, others soon, and as many unread as the badge, while friends write (%s)',
  async (seed) => {
    // The seed is in the message, so a walk that fails can be repeated.
    expect(await live(seed), `seed ${seed}`).toEqual([])
  },
)
