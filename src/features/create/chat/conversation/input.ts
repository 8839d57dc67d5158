import type { WriteLease } from './conversation-types'
import type { ConversationCore } from './state'

const INPUT_DEADLINE_MS = 60_000

/** One input's way to the server: after a minute at most, the composer is free again. */
interface Deadline {
  readonly token: number
  isExpired: boolean
  waiters: number
  /** Settles when nobody needs to wait for the input any more. */
  readonly over: Promise<void>
  release(): void
  readonly released: Promise<void>
  end(): void
}

export interface InputListeners {
  /** A new input begins: what the one before has left open is closed first. */
  beforeInput(): void
  /** The minute is over. */
  onExpired(token: number): void
  /** Nothing works on the input any more. True when a text of it was left unsent. */
  onIdle(token: number): boolean
}

export type ConversationInput = ReturnType<typeof createConversationInput>

/**
 * Numbers the inputs of the user, typed or spoken. Work on an input asks whether it is still the newest; results for an earlier one
 * come too late.
 */
export function createConversationInput(core: ConversationCore, listeners: InputListeners) {
  const { state } = core
  let deadline: Deadline | undefined
  let beganWith: object | undefined
  /** The turns that were sent under the present token. */
  let dispatchedIds = new Set<string>()

  const isSelected = (token: number): boolean => !state.isDisposed && token === state.inputToken
  const isCurrent = (token: number): boolean => isSelected(token) && !(deadline?.token === token && deadline.isExpired)

  /** Everything that was begun under the token before is left to itself. */
  function renew(): void {
    state.inputToken += 1
    dispatchedIds = new Set()
  }

  function clearDeadline(): void {
    if (deadline) {
      deadline.isExpired = true
      deadline.release()
    }
    deadline = undefined
    beganWith = undefined
    state.localInputToken = null
  }

  function begin(options: object = {}): number {
    if (state.isDisposed || options === beganWith) return state.inputToken
    clearDeadline()
    beganWith = options
    listeners.beforeInput()
    renew()
    state.localInputToken = state.inputToken
    return state.inputToken
  }

  function startDeadline(token: number): Deadline {
    if (deadline?.token === token) return deadline
    deadline?.release()
    const started = createDeadline(token, () => listeners.onExpired(token))
    deadline = started
    return started
  }

  async function withDeadline<T>(token: number, operation: () => Promise<T>, fallback: T): Promise<T> {
    if (!isSelected(token)) return fallback
    const running = startDeadline(token)
    if (!isCurrent(token)) return fallback
    running.waiters += 1
    try {
      return await Promise.race([operation(), running.released.then(() => fallback)])
    } finally {
      running.waiters -= 1
      if (running.waiters === 0) {
        running.end()
        if (listeners.onIdle(token)) running.isExpired = true
      }
    }
  }

  return {
    begin,
    renew,
    clearDeadline,
    isSelected,
    isCurrent,
    startDeadline: (token: number): void => void startDeadline(token),
    withDeadline,
    /** The server has the message: the minute covers no more than the way to it. */
    accept(token: number): void {
      if (deadline?.token === token) deadline.end()
    },
    /** Settles when the present input has reached the server, or has ended otherwise. */
    async settled(): Promise<void> {
      await deadline?.over
    },
    noteDispatch({ ownerId, chatId, requestId, inputToken }: DispatchedInput): void {
      if (ownerId !== state.owner || chatId !== core.chatId() || !requestId || !isCurrent(inputToken)) return
      dispatchedIds.add(requestId)
    },
    /** Something works on the present input. */
    isOnItsWay: (): boolean => deadline !== undefined && deadline.waiters > 0 && !deadline.isExpired,
    wasDispatchedNow: (requestId: string): boolean => dispatchedIds.has(requestId),
    createWriteLease(token: number): WriteLease {
      const isUnchanged = core.capture('owner', 'chat')
      return {
        ownerId: state.owner,
        chatId: core.chatId() ?? '',
        inputToken: token,
        isCurrent: () => token === state.localInputToken && isCurrent(token) && isUnchanged(),
      }
    },
  }
}

interface DispatchedInput {
  ownerId: string
  chatId: string
  requestId: string
  inputToken: number
}

function createDeadline(token: number, onExpired: () => void): Deadline {
  let openOver: () => void = () => undefined
  let openReleased: () => void = () => undefined
  const over = new Promise<void>((resolve) => (openOver = resolve))
  const released = new Promise<void>((resolve) => (openReleased = resolve))
  const timer = setTimeout(() => {
    deadline.isExpired = true
    onExpired()
    deadline.release()
  }, INPUT_DEADLINE_MS)
  const deadline: Deadline = {
    token,
    isExpired: false,
    waiters: 0,
    over,
    released,
    end() {
      clearTimeout(timer)
      openOver()
    },
    release() {
      deadline.end()
      openReleased()
    },
  }
  return deadline
}
