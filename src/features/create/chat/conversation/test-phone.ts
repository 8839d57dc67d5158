import { createChatWindowScope } from '../records/chat-window-scope'
import { useCreateChatConversation } from '../use-create-chat-conversation'
import type { ConversationApi, CreateChatConversation, CreateChatConversationOptions } from './conversation-types'
import type { TestInterviewer } from './test-interviewer'

export interface TestPhone {
  chat: CreateChatConversation
  /** The app is gone at once: nothing that it had begun goes on. */
  kill(): void
}

/** The false clock of the test. */
interface TestClock {
  advanceTimersByTimeAsync(durationMs: number): Promise<unknown>
  clearAllTimers(): unknown
}

/** Opens chat pages in a test. What a phone has kept is in the storage. */
export function createTestPhones(clock: TestClock) {
  const phones: TestPhone[] = []
  const seconds = (count: number): Promise<unknown> => clock.advanceTimersByTimeAsync(count * 1000)

  return {
    seconds,
    /** Lets a second pass, in which the server answers. */
    async answered<T>(work: Promise<T>): Promise<T> {
      work.catch(() => undefined)
      await seconds(1)
      return work
    },
    async open(
      server: TestInterviewer,
      options: Partial<CreateChatConversationOptions> & Pick<CreateChatConversationOptions, 'principalKeyResolver'>,
    ): Promise<TestPhone> {
      let isAlive = true
      const calls = Object.keys(server.api).map((name) => {
        const carried = (...args: never[]): unknown =>
          isAlive ? Reflect.apply(Reflect.get(server.api, name), undefined, args) : new Promise(() => undefined)
        return [name, carried]
      })
      const delivery: ConversationApi = { ...server.api, ...Object.fromEntries(calls) }
      const chat = useCreateChatConversation({ delivery, windowScope: createChatWindowScope(), ...options })
      const kill = (): void => {
        isAlive = false
        clock.clearAllTimers()
      }
      const phone = { chat, kill }
      phones.push(phone)
      // Without a network it fails, and the page stays usable.
      chat.restore().catch(() => undefined)
      await seconds(1)
      return phone
    },
    closeAll(): void {
      for (const { chat } of phones.splice(0)) chat.dispose()
    },
  }
}

/** What the user sees: each row, with what it says about itself and what a tap does. */
export const look = ({ messages }: Pick<CreateChatConversation, 'messages'>): string[] =>
  messages.value.map(({ role, content, status, showThinking }) => {
    const tail = status ? ` [${status.label}${status.action ? `→${status.action}` : ''}]` : ''
    return `${role === 'user' ? '我' : '记者'}：${content}${showThinking ? '…' : ''}${tail}`
  })
