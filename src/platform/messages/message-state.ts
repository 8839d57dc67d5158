import { shallowReactive } from 'vue'
import { isAppVisible, onAppVisibility } from '../app-visibility'

export interface ToastOptions {
  text: string
  /** "loading": nothing can be tapped until it is withdrawn. Only its own progress replaces it. */
  icon?: 'none' | 'success' | 'loading'
  durationMs?: number
  position?: 'center' | 'bottom'
  /**
   * What comes next stands below it. Once its reader has done something else, the next notice replaces it. When the app is left,
   * notices go, and this stays until it was read.
   */
  isFailure?: boolean
}

export interface ModalOptions {
  title: string
  content?: string
  /** True when nothing is said. */
  showCancel?: boolean
  cancelText?: string
  confirmText?: string
  /** Without a second button: the only one does something that nobody may set off by closing the question. */
  isDeed?: boolean
}

/** "unavailable": the question could not be shown. Callers take it for a no unless they say otherwise. */
export type ModalAnswer = 'confirmed' | 'cancelled' | 'unavailable'

export interface ShownToast extends Required<ToastOptions> {
  id: number
}

export interface ShownModal extends Required<ModalOptions> {
  id: number
  /** The things to do, one of which is the answer. Empty for a plain question. */
  choices: readonly { label: string; choose(): void }[]
  answer(answer: ModalAnswer): void
}

export interface MessageState {
  /** All that is on the screen, the newest last. */
  toasts: readonly ShownToast[]
  /** The newest. */
  readonly toast: ShownToast | undefined
  /** Questions wait for each other; the first one is on screen. */
  modals: readonly ShownModal[]
  /** Whether the layer that draws messages is there. */
  isDrawn: boolean
}

const TOAST_DURATION_MS = 2000
const MOST_TOASTS = 3

const locksScreen = ({ icon }: ShownToast): boolean => icon === 'loading'

export function createMessages() {
  const state = shallowReactive<MessageState>({
    toasts: [],
    get toast() {
      return this.toasts.at(-1)
    },
    modals: [],
    isDrawn: false,
  })
  let lastId = 0
  /** The newest when somebody last did something. They have read it and all before, and wait to hear of what they did. */
  let lastReadId = 0
  const expectAnswer = (): void => void (lastReadId = lastId)
  document.addEventListener('click', expectAnswer, true)

  /** Runs while somebody can read the toasts. They go together, after the time of all. */
  let timer: ReturnType<typeof setTimeout> | undefined
  function beginReading(): void {
    clearTimeout(timer)
    const readingMs = state.toasts.reduce((sum, { durationMs }) => sum + durationMs, 0)
    if (readingMs > 0 && isAppVisible()) timer = setTimeout(() => (state.toasts = []), readingMs)
  }
  onAppVisibility((visibility) => {
    // Who comes back an hour later has no use for "链接已复制".
    if (visibility === 'hidden') hideNotice()
    beginReading()
  })

  function putToasts(toasts: readonly ShownToast[]): void {
    state.toasts = toasts
    beginReading()
  }

  function keepToasts(stays: (toast: ShownToast) => boolean): void {
    const toasts = state.toasts.filter(stays)
    if (toasts.length < state.toasts.length) putToasts(toasts)
  }
  const hideToast = (): void => keepToasts(locksScreen)
  /** What has failed stays until it was read. */
  const hideNotice = (): void => keepToasts((toast) => locksScreen(toast) || toast.isFailure)

  function addToast(toast: ShownToast): void {
    const hasFailure = state.toasts.some(({ isFailure }) => isFailure)
    const beside = state.toasts.filter(
      (shown) =>
        locksScreen(shown) || (hasFailure && shown.text !== toast.text && (toast.isFailure || shown.id > lastReadId)),
    )
    const oldest = beside.findIndex((shown) => !locksScreen(shown))
    if (beside.length === MOST_TOASTS) beside.splice(oldest, 1)
    putToasts([...beside, toast])
  }

  /** Replaces older toasts that needn't be read to their end. Gives the call that withdraws this one and leaves others alone. */
  function showToast({
    icon = 'none',
    durationMs = TOAST_DURATION_MS,
    position = 'center',
    isFailure = false,
    text,
  }: ToastOptions): () => void {
    const progress = icon === 'loading' ? state.toasts.find(locksScreen) : undefined
    const toast = { id: progress?.id ?? ++lastId, text, icon, durationMs, position, isFailure }
    if (progress) putToasts(state.toasts.map((shown) => (shown === progress ? toast : shown)))
    else addToast(toast)
    return () => keepToasts((shown) => shown !== toast)
  }

  function showModal(options: ModalOptions, choices: ShownModal['choices'] = []): Promise<ModalAnswer> {
    if (!state.isDrawn) return Promise.resolve('unavailable')
    const id = ++lastId
    return new Promise((resolve) => {
      const answer = (given: ModalAnswer): void => {
        state.modals = state.modals.filter((modal) => modal.id !== id)
        resolve(given)
      }
      const texts = { content: '', showCancel: true, cancelText: '取消', confirmText: '确定', isDeed: false }
      state.modals = [...state.modals, { ...texts, ...withoutAbsent(options), id, choices, answer }]
    })
  }

  /** Gives the place of the chosen label; nothing when the user wants none of them. */
  async function showActionSheet(labels: readonly string[], title = '更多操作'): Promise<number | undefined> {
    let chosen: number | undefined
    const choices = labels.map((label, place) => ({ label, choose: () => void (chosen = place) }))
    return (await showModal({ title }, choices)) === 'confirmed' ? chosen : undefined
  }

  /** The user's way back closes an open question. True: there was one, and the page stays. */
  function cancelOpenModal(): boolean {
    const modal = state.modals[0]
    if (modal) dismissModal(modal)
    return Boolean(modal)
  }

  /** Nobody is left on its page to answer it. What the app itself offers stays. */
  function cancelPageQuestion(): void {
    const modal = state.modals.find(({ isDeed }) => !isDeed)
    if (modal) dismissModal(modal)
  }

  /** The layer comes and goes. Questions that are open when it goes were never answered. */
  function setDrawn(isDrawn: boolean): void {
    state.isDrawn = isDrawn
    if (!isDrawn) for (const modal of state.modals) modal.answer('unavailable')
  }

  return {
    state: state as Readonly<MessageState>,
    showToast,
    hideToast,
    hideNotice,
    expectAnswer,
    showModal: (options: ModalOptions) => showModal(options),
    showActionSheet,
    cancelOpenModal,
    cancelPageQuestion,
    isModalOpen: () => state.modals.length > 0,
    setDrawn,
  }
}

/** Answers a question with no, and a notice with the only answer it has. */
export const dismissModal = ({ showCancel, isDeed, answer }: ShownModal): void =>
  answer(showCancel || isDeed ? 'cancelled' : 'confirmed')

function withoutAbsent(options: ModalOptions): ModalOptions {
  const entries = Object.entries(options).filter(([, value]) => value !== undefined)
  return Object.fromEntries(entries) as unknown as ModalOptions
}

export const messages = createMessages()
