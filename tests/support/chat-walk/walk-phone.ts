/*
 * Stands for a phone with an unreliable network and the page open on it. `createRoad` decides how
 * each call fares, `deliverBy` puts all calls of the server on that road and handles streams
 * apart, and `openWalkPage` joins the rooms of the tab on top of the resulting delivery. A call
 * thus goes from a room through the road to the server, and its answer comes back the same way,
 * late or not at all. Streams come back through handlers that are told in the life of the page.
 * The story alone is read straight from the server's state.
 */
import { effectScope, nextTick, shallowRef } from 'vue'
import { ApiClientError } from '@/api/api-client-error'
import type { ConversationApi } from '@/features/create/chat/conversation/conversation-types'
import { voiceMessageFromHistory } from '@/features/create/chat/messages/voice-rows'
import { createChatWindowScope } from '@/features/create/chat/records/chat-window-scope'
import { createRequestRunner } from '@/features/create/chat/requests/request-runner'
import { createChatHistoryCache } from '@/features/create/chat/support/chat-history-cache'
import { createChatRestoreController } from '@/features/create/chat/support/chat-restore-controller'
import { useCreateChatConversation } from '@/features/create/chat/use-create-chat-conversation'
import type { ConversationRoom } from '@/features/create/tab/conversation/conversation-room'
import { useDisplayedRows } from '@/features/create/tab/conversation/displayed-rows'
import { createChatRowBuilder } from '@/features/create/tab/screen/chat-rows'
import { standingOf } from '@/features/create/tab/screen/voice/bubble-standing'
import { createTextTurns } from '@/features/create/tab/turns/text-turns'
import { createVisit } from '@/features/create/tab/visit/visit'
import { createSpokenTurns } from '@/features/create/tab/voice/spoken-turns'
import { createVoiceRoom } from '@/features/create/tab/voice/voice-room'
import { createPointsResume } from '@/features/create/tab/writing/points/points-resume'
import { createPointsShortage } from '@/features/create/tab/writing/points/points-shortage'
import { findRefusedVoices } from '@/features/create/tab/writing/points/refused-voices'
import { createWritingScope } from '@/features/create/tab/writing/writing-scope'
import type { KeyValueStorage } from '@/platform/storage'
import type { Chance } from '../chance'
import { lives, type Life } from './quick-clock'
import type { WalkServer } from './walk-server'

/** How a call can fare on its way. */
const FATES = ['lost', 'lost', 'unanswered', 'unanswered', 'late', 'refused'] as const

/**
 * The share is read again for each call and stream, so changing it during a walk affects what
 * starts afterwards.
 */
export interface Network {
  /** How many of its calls go wrong. */
  badShare: number
}

const pause = (durationMs: number): Promise<void> => new Promise((resolve) => void setTimeout(resolve, durationMs))
const offline = (): ApiClientError => new ApiClientError('network_error', '网络不可用')

/** Takes calls to the server and their answers back, as far as the network lets them. */
export function createRoad(chance: Chance, network: Network) {
  // The server's part runs outside the life of the page that called, so it belongs to no page and
  // its timer isn't set in one.
  const arrive = async <Answer>(call: () => Answer, afterMs: number): Promise<Answer> =>
    lives.exit(async () => {
      await pause(afterMs)
      return call()
    })

  return async function carry<Answer>(call: () => Answer): Promise<Awaited<Answer>> {
    // Four of the six entries are `lost` and `unanswered`, two each, against one each for `late`
    // and `refused`. A call without a fate goes through.
    const fate = chance.isIn(network.badShare) ? chance.pick(FATES) : undefined
    // The call never reaches the server. The page gets the same error as for `unanswered`, so it
    // can't tell from it whether the server has done the work.
    if (fate === 'lost') {
      await pause(30)
      throw offline()
    }
    // The server doesn't run this call either, but the page gets a status and a server code in
    // place of a network error.
    if (fate === 'refused') {
      await pause(30)
      throw new ApiClientError('unknown_error', '', { serverCode: 'creation_chat_unavailable', status: 503 })
    }
    if (fate === 'late') {
      // Even the shortest delay is longer than the page's wait: the page hears of a timeout after
      // 60 seconds, and the server acts at 65 at the earliest. Nobody waits for that result, so
      // its failure is caught here.
      arrive(call, chance.pick([65_000, 150_000, 400_000]) ?? 0).catch(() => undefined)
      await pause(60_000)
      throw new ApiClientError('timeout', '')
    }
    const answered = arrive(call, 20)
    try {
      const answer = await answered
      // Thrown only after the server has run the call, so sending again meets work that is already
      // done.
      if (fate === 'unanswered') throw offline()
      return answer as Awaited<Answer>
    } finally {
      // An app that has ended hears of nothing.
      await pause(5)
    }
  }
}

type Carry = ReturnType<typeof createRoad>

export function deliverBy(
  carry: Carry,
  { api, listenTo }: WalkServer,
  chance: Chance,
  network: Network,
): ConversationApi {
  const calls = Object.entries(api).map(([name, call]) => {
    // The call is wrapped and not yet made: only the road runs it, if it arrives. It is applied
    // without a `this`, so the server's functions must not rely on one.
    return [name, (...args: never[]) => carry((): unknown => Reflect.apply(call, undefined, args))]
  })
  return {
    ...Object.fromEntries(calls),
    // Stands after the spread and therefore replaces a wrapped call of the same name. A stream
    // isn't a single answer that the road could carry.
    openStream({ streamPath }, handlers) {
      const clientRequestId = new URLSearchParams(streamPath.split('?')[1]).get('clientRequestId') ?? ''
      // Remembered now, because the server calls back from outside any life. `tell` returns to
      // this one and delivers 5 ms later; a stream opened without a life is told nothing.
      const life = lives.getStore()
      let stop = (): void => undefined
      const tell = (call: () => void): void => void (life && lives.run(life, () => setTimeout(call, 5)))
      const fail = (): void => handlers.onError({ error: 'stream_transport_error' })
      // Both are drawn before either is looked at, so a stream takes two draws however it fares. A
      // cut stream fails after 800 ms, also if it was drawn as silent. A silent one is never
      // connected and reports neither an end nor an error.
      const isCut = chance.isIn(network.badShare)
      const isSilent = chance.isIn(network.badShare)
      if (isCut) setTimeout(fail, 800)
      else if (!isSilent) {
        stop = lives.exit(() =>
          listenTo(
            clientRequestId,
            (result) => tell(() => handlers.onDone(result)),
            () => tell(fail),
          ),
        )
      }
      // `stop` is looked up when the stream is closed: by then it is what `listenTo` gave, or
      // still the empty function if nobody listens.
      return { close: () => stop(), suspendReconnect: () => undefined }
    },
  }
}

export type WalkPage = ReturnType<typeof openWalkPage>

/**
 * Calls go through `delivery`. The server itself is needed only for the state of its story.
 */
interface PageParts {
  life: Life
  windowStorage: KeyValueStorage
  server: WalkServer
  delivery: ConversationApi
}

/** The rooms of the create tab through which somebody talks, joined as the tab joins them. */
export function openWalkPage({ life, windowStorage, server, delivery }: PageParts) {
  const scope = effectScope(true)
  // Keeps repeated ends, so that an end told twice can be noticed.
  const ends: string[] = []
  /** What the page has read of the story last. */
  let story = 0
  const readStory = (): void => void (story = server.state.story)

  const page = scope.run(() => {
    const visit = createVisit()
    visit.userId.value = life.owner
    visit.isSignedIn.value = true
    const windowScope = createChatWindowScope(windowStorage, { read: () => null, follow: () => undefined })
    const requests = createRequestRunner()
    const spoken = createSpokenTurns()
    const error = shallowRef<string | null>(null)
    const isSettled = shallowRef(false)
    const conversation = useCreateChatConversation({
      delivery,
      requests,
      windowScope,
      principalKeyResolver: async () => life.owner,
      historySessionScope: () => 'session',
      mapHistoryItem: voiceMessageFromHistory,
      onTurnEnd({ messageId }) {
        // The end of a turn is a moment at which the page reads the story, as is a chat that has
        // been read. Between such moments `story` may lag behind the server.
        ends.push(messageId)
        readStory()
      },
    })
    const restoring = createChatRestoreController({
      conversation,
      windowScope,
      page: visit.activity,
      session: () => ({ key: 'session', ownerId: life.owner, cacheHistory: false }),
      cache: createChatHistoryCache,
      onLoading: () => void (isSettled.value = false),
      async onReady(isLive) {
        await nextTick()
        // The restore may have been overtaken during the tick, and must then not mark another chat
        // as settled.
        if (!isLive()) return
        readStory()
        error.value = null
        isSettled.value = true
      },
      onError() {
        error.value = '暂时无法读取对话'
        isSettled.value = true
      },
    })
    const rows = useDisplayedRows(conversation, [spoken.addRows])
    const room = {
      conversation,
      requests,
      windowScope,
      rows,
      error,
      isSettled,
      isReady: isSettled,
      restore: restoring.start,
      keepSnapshot: () => undefined,
    } as unknown as ConversationRoom
    // `voice` comes into being on the next line and needs `turns` itself. The closure puts off its
    // use until somebody sends, and the written type of `voice` breaks the circle for the
    // compiler.
    const turns = createTextTurns(visit, room, { isSendingHeld: () => voice.isHolding() })
    const voice: ReturnType<typeof createVoiceRoom> = createVoiceRoom(visit, room, { spoken, turns })
    const writing = createWritingScope(visit, room, { focusedStoryId: shallowRef(null) as never })
    const voices = findRefusedVoices(room, spoken, voice.sending.retryVoice)
    const shortage = createPointsShortage(writing, room, voices.refused)
    createPointsResume(writing, room, {
      shortage,
      isHeld: () => turns.sendLocked.value,
      openChat: switchTo,
      retryVoice: voices.retryVoice,
    })
    // One builder serves all listings of this page, so `offers` must go on using it and not create
    // its own.
    const build = createChatRowBuilder()

    async function read(): Promise<void> {
      await room.restore()
      void voice.recover()
    }

    async function switchTo(chatId?: string): Promise<void> {
      voice.forget()
      turns.forgetSends()
      visit.leaveChat()
      restoring.reset()
      // Read after the reset and compared once the chat is open. An older switch that ends late,
      // or one that ends on a hidden page, then settles nothing.
      const { revision } = restoring
      try {
        const opened = chatId === undefined ? conversation.createIndependentChat() : conversation.resumeChat(chatId)
        const isLive = (): boolean => restoring.revision === revision && visit.activity.active
        if ((await opened) === 'applied' && isLive()) {
          readStory()
          isSettled.value = true
          error.value = null
        }
      } catch {
        error.value = '暂时无法读取对话'
      }
      // Runs after a failed switch as well, and isn't awaited.
      void voice.recover()
    }

    /** Every button that the rows offer. */
    function offers(): { label: string; tap(): unknown }[] {
      // The text, the bubble and the feedback are looked at independently, so one row can give
      // several buttons. Labels join the action to the words, the length or the request: a text
      // 第2句 to be sent again gives `resend 第2句`.
      return build(rows.value, false, Date.now()).flatMap(({ message, indicator, feedback, isFeedbackMoved }) => {
        const { status, voice: bubble } = message
        const found: { label: string; tap(): unknown }[] = []
        const offer = (label: string, tap: () => unknown): void => void found.push({ label, tap })
        if (status && indicator === 'resend') offer(`resend ${message.content}`, () => turns.resend(status.requestId))
        if (status && indicator === 'check') {
          offer(`check ${message.content}`, () => conversation.checkOutgoingText(status.requestId, turns.resend))
        }
        if (status && indicator === 'reload') {
          offer(`reload ${message.content}`, () => conversation.retryPendingTurn(status.requestId))
        }
        // While the reload is busy there is no button, so the same request can't be tapped twice.
        if (feedback && 'text' in feedback && feedback.text.action === 'reload' && !feedback.text.busy) {
          const { requestId } = feedback.text
          offer(`update ${requestId}`, () => conversation.retryPendingTurn(requestId))
        }
        if (bubble) {
          const { canRetry, needsUpdate } = standingOf(bubble, { isReadOnly: false, isFeedbackMoved })
          if (canRetry) offer(`retry ${bubble.durationMs}`, () => voice.sending.retryVoice(bubble.voiceMessageId))
          if (needsUpdate) offer(`look ${bubble.durationMs}`, () => voice.sending.recoverVoice(bubble.voiceMessageId))
        }
        // Feedback on a failed recording offers no look. A retry can still come from the bubble
        // itself.
        if (feedback && 'voice' in feedback && feedback.voice.state !== 'failed') {
          offer(`look ${feedback.voice.durationMs}`, () => voice.sending.recoverVoice(feedback.voice.voiceMessageId))
        }
        return found
      })
    }

    return { visit, conversation, rows, error, turns, voice, spoken, shortage, read, switchTo, offers }
  })!

  const inLife = <Result>(work: () => Result): Result => lives.run(life, work)
  return {
    ...page,
    life,
    ends,
    inLife,
    // A function, because the number changes after the page was opened; a plain property would
    // stay at 0.
    story: () => story,
    show(): void {
      inLife(() => {
        if (page.visit.activity.show()) void page.read()
      })
    },
    hide(): void {
      inLife(() => {
        // The rest happens only when the page really goes from shown to hidden, so hiding it twice
        // doesn't interrupt anything again.
        if (!page.visit.activity.hide()) return
        page.turns.forgetSends()
        page.voice.rest()
        page.conversation.interruptStream('page-hide')
        page.shortage.close()
      })
    },
    /** Types a text and sends it. What stands in the composer already goes first. */
    say(text: string): string {
      return inLife(() => {
        const { composer, sendLocked, send } = page.turns
        if (!page.visit.activity.active || sendLocked.value) return ''
        // What is already written goes first and is what the caller gets back, so the given text
        // may remain unsent.
        const written = composer.draft.value || text
        composer.replaceDraft(written)
        void send(written)
        return written
      })
    },
    async speak(durationMs: number): Promise<boolean> {
      return inLife(async () => {
        const { conversation, visit, turns, voice } = page
        if (!visit.activity.active || turns.sendLocked.value) return false
        const token = conversation.beginInputIntent()
        const isHere = visit.captureVisit()
        if (!conversation.currentChatId.value) await conversation.ensureInputChat(token).catch(() => undefined)
        const chatId = conversation.currentChatId.value
        // After the wait the chat must exist, the visit must be the same and the intent still
        // current. Otherwise the recording is given up and the caller gets false.
        if (!chatId || !isHere() || !conversation.isInputIntentCurrent(token)) return false
        const taken = { filePath: `_doc/lumo-voice-outbox/${durationMs}.wav`, durationMs, recordedAt: Date.now() }
        const origin = { ownerId: conversation.principalUserId.value, chatId, token, isHere }
        // The sending goes on by itself, and its failure isn't reported here: true says only that
        // the recording was handed over.
        void voice.sending.sendTake(taken as never, origin).catch(() => undefined)
        return true
      })
    },
    close(): void {
      // Marked as over before the effects stop, so that whatever the stopping sets off already
      // finds an ended life.
      life.isOver = true
      scope.stop()
    },
  }
}
