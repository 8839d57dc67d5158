/*
 * Hands out the calls of the one shared message state, so that all importers write to the same
 * screen. They use no "this" and work when taken out singly.
 */
import { messages } from './message-state'

export type { ModalAnswer, ModalOptions, ToastOptions } from './message-state'
export { default as MessageLayer } from './MessageLayer.vue'

export const {
  showToast,
  hideToast,
  hideNotice,
  expectAnswer,
  showModal,
  showActionSheet,
  cancelOpenModal,
  cancelPageQuestion,
  isModalOpen,
} = messages

/** For what needs no answer. */
export const showToastText = (text: string): void => void showToast({ text })
