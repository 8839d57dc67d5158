import { shallowReactive } from 'vue'
import { isAppVisible, onAppVisibility } from '../app-visibility'

export interface ToastOptions {
  text: string
  /** "loading": nothing can be tapped until it is withdrawn. */
  icon?: 'none' | 'success' | 'loading'
  durationMs?: number
  position?: 'center' | 'bottom'
  /** Others wait until it has been read. Once its reader has done something else, only others of this kind do. */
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
  toast: ShownToast | undefined
  /** Questions wait for each other; the first one is on screen. */
  modals: readonly ShownModal[]
  /** Whether the layer that draws messages is there. */
  isDrawn: boolean
}

const TOAST_DURATION_MS = 2000

export function createMessages() {
  const state = shallowReactive<MessageState>({ toast: undefined, modals: [], isDrawn: false })
  let lastId = 0
  /** Runs while somebody can read the toast. */
  let timer: ReturnType<typeof setTimeout> | undefined
  let waitingToasts: ShownToast[] = []
  /** Since the toast has come, somebody has done something, and waits to hear of that. */
  let isAnswerExpected = false
  const expectAnswer = (): void => void (isAnswerExpected = true)
  document.addEventListener('click', expectAnswer, true)

  function putToast(toast: ShownToast | undefined): void {
    clearTimeout(timer)
    timer = undefined
    isAnswerExpected = false
    state.toast = toast
    if (isAppVisible()) beginToast()
  }
  function beginToast(): void {
    if (state.toast) timer ??= setTimeout(putNextToast, state.toast.durationMs)
  }
  const putNextToast = (): void => putToast(waitingToasts.shift())
  onAppVisibility((visibility) => visibility === 'visible' && beginToast())

  function hideToast(): void {
    waitingToasts = []
    putToast(undefined)
  }

  /** What has failed stays until it was read. */
  function hideNotice(): void {
    if (!state.toast?.isFailure) putNextToast()
  }

  function mustWait({ icon, isFailure, text }: ShownToast): boolean {
    const { toast } = state
    if (!toast || toast.text === text || icon === 'loading') return false
    return toast.icon === 'loading' || (toast.isFailure && (isFailure || !isAnswerExpected))
  }

  /** Replaces an older toast that needn't be read to its end. Gives the call that withdraws this one and leaves others alone. */
  function showToast({
    icon = 'none',
    durationMs = TOAST_DURATION_MS,
    position = 'center',
    isFailure = false,
    text,
  }: ToastOptions): () => void {
    const id = ++lastId
    const toast = { id, text, icon, durationMs, position, isFailure }
    // Whoever tries again and again hears it once.
    waitingToasts = waitingToasts.filter((waiting) => waiting.text !== text)
    if (mustWait(toast)) waitingToasts.push(toast)
    else {
      // What locks the screen can't wait.
      if (icon === 'loading' && state.toast?.isFailure) waitingToasts.unshift(state.toast)
      putToast(toast)
    }
    return () => {
      waitingToasts = waitingToasts.filter((waiting) => waiting !== toast)
      if (state.toast?.id === id) putNextToast()
    }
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
